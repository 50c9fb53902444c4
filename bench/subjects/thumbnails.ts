import { fork } from 'node:child_process';
import { once } from 'node:events';
import { linkSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { atEnd } from '../endings';
import { type Finding, sideBySide, timed } from '../findings';
import { drawLargePhotos } from '../photos';
import { startServer } from '../running-server';

const PHOTOS = 500;

export async function thumbnails(folder: string): Promise<Finding[]> {
  const originals = await drawLargePhotos(folder);
  const library = join(folder, 'Large photos');
  mkdirSync(library);
  const photos = Array.from({ length: PHOTOS }, (_, at) => join(library, `IMG_${at}.jpg`));
  for (const [at, photo] of photos.entries()) linkSync(originals[at % originals.length]!, photo);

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
