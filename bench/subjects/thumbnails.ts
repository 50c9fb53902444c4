import { fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, linkSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { atEnd } from '../endings';
import { type Finding, sideBySide, timed } from '../findings';
import { startServer } from '../running-server';

const PHOTOS = 500;
const ORIGINALS = 10;

export async function thumbnails(folder: string): Promise<Finding[]> {
  const originals = await drawLargePhotos(join(folder, '../..', 'corvalo-large-photos'));
  const library = join(folder, 'Large photos');
  mkdirSync(library);
  const photos = Array.from({ length: PHOTOS }, (_, at) => join(library, `IMG_${at}.jpg`));
  for (const [at, photo] of photos.entries()) linkSync(originals[at % ORIGINALS]!, photo);

  const server = await startServer();
  const files = photos.map((path) => ({ path, mediaType: 'photo' }));
  const make = async () => {
    await server.ask('POST', '/api/thumbnails/clear-folder', { path: library });
    return timed(() => server.ask('POST', '/api/thumbnails/batch', { files }));
  };
  const alone = fork(join(import.meta.dirname, 'sharp-alone.js'), [join(folder, 'alone')]);
  atEnd(() => alone.disconnect());
  const shrink = async () => {
    alone.send(photos);
    const [time] = (await once(alone, 'message')) as [number];
    return time;
  };
  return sideBySide(
    { what: 'by the server', run: make },
    { what: 'by sharp alone on all cores', run: shrink },
    { rounds: 3, aim: 'at most 1.2' },
  );
}

/** Drawing them takes a while, so they are kept for the next run. */
async function drawLargePhotos(folder: string): Promise<string[]> {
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
