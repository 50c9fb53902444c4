import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { programFile } from '../server/lib/program-dir';

const ORIGINALS = 10;

/** Draws a library into the folder and gives the one in it that holds so many photos. */
export function drawPhotos(folder: string, count: number): string {
  execFileSync(process.execPath, [programFile('tools/sample-library.mjs'), folder, String(count)]);
  return join(folder, 'Many photos');
}

/** Drawing them takes a while, so they are kept for the next run. */
export async function drawLargePhotos(subjectFolder: string): Promise<string[]> {
  const folder = join(subjectFolder, '../..', 'corvalo-large-photos');
  const files = Array.from({ length: ORIGINALS }, (_, at) => join(folder, `${at}.jpg`));
  if (existsSync(folder)) return files;
  const unfinished = `${folder}-${process.pid}`;
  mkdirSync(unfinished);
  for (const file of files) {
    const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
    const coarse = sharp({ create: { width: 1500, height: 1000, channels: 3, background: 'grey', noise } });
    const { data, info } = await coarse.raw().toBuffer({ resolveWithObject: true });
    await sharp(data, { raw: info })
      .resize(6000, 4000)
      .jpeg({ quality: 85 })
      .toFile(file.replace(folder, unfinished));
  }
  renameSync(unfinished, folder);
  return files;
}
