/* The photographer's files, and what the program shows of them. */
import { copyFileSync, existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import sharp from 'sharp';
import type { EnrichedFile, FolderContents } from '../../common/library/records';
import { FFMPEG_BIN, spawnPromise } from '../../server/services/media/ffmpeg';
import type { Program } from './program';
import type { World } from './world';

export type Library = Awaited<ReturnType<typeof createLibrary>>;

const FILES_IN_A_SHOOT = 40;
const CLIP_EVERY = 9;

/** What stays of a file's name through every rename, here and at the agencies. */
export const idOf = (name: string): string | undefined => /f\d{3,}/.exec(name)?.[0];

export async function createLibrary(world: World, program: Program) {
  const [photo, clip] = [join(world.folder, 'sample.jpg'), join(world.folder, 'sample.mp4')];
  const noise = { type: 'gaussian', mean: 128, sigma: 6 } as const;
  await sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } }).toFile(
    photo,
  );
  await spawnPromise(FFMPEG_BIN, ['-f', 'lavfi', '-i', 'testsrc=s=160x90:d=6', clip]);
  const shoots = new Set<string>();
  let count = 0;
  let preparing: string | undefined;

  return {
    count: () => count,
    /** Nobody else looks at it until `prepare` has ended, however it ends. Gives its path. */
    async addFile(prepare?: (path: string) => Promise<void>) {
      // From the moment the drive is there to the rename below nothing is awaited, so no hurt in
      // this process can pull it away in between.
      while (!existsSync(world.library)) await sleep(200);
      // The count is taken before it grows: files 1 to 40 go to Shoot 1, and the 41st, with a
      // count of 40, opens Shoot 2.
      const shoot = join(world.library, `Shoot ${Math.floor(count / FILES_IN_A_SHOOT) + 1}`);
      if (!shoots.has(shoot)) {
        mkdirSync(shoot);
        writeFileSync(join(shoot, 'data.txt'), 'category: Nature\n');
        shoots.add(shoot);
      }
      const isClip = ++count % CLIP_EVERY === 0;
      const path = join(shoot, `f${`${count}`.padStart(3, '0')}.${isClip ? 'mp4' : 'jpg'}`);
      // The copy is made outside the library and renamed into it, so the file appears there whole.
      // Both folders have to be on one file system.
      const draft = join(world.folder, 'arriving');
      copyFileSync(isClip ? clip : photo, draft);
      renameSync(draft, path);
      preparing = path;
      await prepare?.(path).catch(() => {});
      preparing = undefined;
      return path;
    },
    /** Oldest first. */
    async list(): Promise<EnrichedFile[]> {
      const read = (shoot: string) =>
        program.ask<FolderContents>('GET', `/api/folders?path=${encodeURIComponent(shoot)}`);
      // Both are taken before the requests go out: a file that arrives during them has a higher
      // number and is left out, and one still being prepared at the start stays hidden even if
      // that ends meanwhile.
      const hidden = preparing;
      const known = count;
      const files = (await Promise.all([...shoots].map(read))).flatMap((contents) => contents.files);
      // A name without an id gives NaN, which fails the comparison, so such files are dropped.
      const isShown = ({ name, path }: EnrichedFile) =>
        path !== hidden && Number(idOf(name)?.slice(1)) <= known;
      // Name order is the order of arrival as long as the numbers have three digits.
      return files.filter(isShown).toSorted((a, b) => a.name.localeCompare(b.name));
    },
  };
}
