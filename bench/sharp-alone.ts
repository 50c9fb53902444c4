import { mkdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { timed } from './findings';

/* Makes the same thumbnails as the server and does nothing else. One photo a core is the quickest way. */

const folder = process.argv[2]!;
mkdirSync(folder);
sharp.concurrency(1);
sharp.cache(false);

process.on('message', async (photos: string[]) => {
  const numbered = photos.entries();
  const work = async () => {
    for (const [at, photo] of numbered) {
      await sharp(photo, { sequentialRead: true, failOn: 'none' })
        .autoOrient()
        .resize(256, 256, { fit: 'inside', withoutEnlargement: true })
        .jpeg({ quality: 75, mozjpeg: true })
        .toFile(join(folder, `${at}.jpg`));
    }
  };
  process.send?.(await timed(() => Promise.all(Array.from({ length: availableParallelism() }, work))));
});
