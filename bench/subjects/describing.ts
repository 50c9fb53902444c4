import { linkSync, mkdirSync, rmSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { ExifTool } from 'exiftool-vendored';
import type { BatchProgress } from '../../common/ai/batch';
import type { AiRecognitionResult } from '../../common/ai/recognition';
import { pollUntil } from '../../server/lib/waits';
import { loadSharp } from '../../server/services/media/picture';
import { startModelServer } from '../../tests/stand-ins/models/model-server';
import { atEnd } from '../endings';
import { type Finding, milliseconds, sideBySide, timed } from '../findings';
import { drawLargePhotos } from '../photos';
import { startServer } from '../running-server';

const PHOTOS = 200;
const WARM_UP_PHOTOS = 10;

/** Both sides make one picture after the other, write in the background, and are done when the last file is. */
export async function describing(folder: string): Promise<Finding[]> {
  const originals = await drawLargePhotos(folder);
  const library = join(folder, 'Library');
  mkdirSync(library);
  const model = await startModelServer();
  atEnd(model.close);
  const exiftool = new ExifTool({ useMWG: false });
  atEnd(() => exiftool.end());
  const server = await startServer();
  await server.ask('POST', '/api/workspaces', { path: library });
  for (const [key, value] of Object.entries({ aiProvider: 'openai', aiApiUrl: model.apiUrl })) {
    await server.ask('PUT', `/api/settings/${key}`, { value });
  }

  /** Every round has a new shoot, and gives the time for one photo of it. */
  function perPhoto(parent: string, describe: (photos: string[]) => Promise<void>) {
    let round = 0;
    return async () => {
      const shoot = join(parent, `Shoot ${round}`);
      mkdirSync(shoot);
      const count = round++ === 0 ? WARM_UP_PHOTOS : PHOTOS;
      const photos = Array.from({ length: count }, (_, at) => join(shoot, `IMG_${at}.jpg`));
      // Writing replaces a link, and leaves the original as it is.
      for (const [at, photo] of photos.entries()) linkSync(originals[at % originals.length]!, photo);
      const time = await timed(() => describe(photos));
      rmSync(shoot, { recursive: true });
      return time / count;
    };
  }

  const holds: number[] = [];
  let texts: AiRecognitionResult;
  async function byServer(paths: string[]): Promise<void> {
    await server.state();
    const frames = (await server.ask('POST', '/api/ai/batch', { paths })).toString().trim().split('\n\n');
    const results = frames.flatMap((frame) => (JSON.parse(frame.slice(6)) as BatchProgress).result ?? []);
    if (results.length < paths.length) throw new Error(`Not all photos were described: ${frames.at(-2)}`);
    texts = results[0]!;
    for (const path of paths) {
      const isReplaced = async () => (await stat(path)).nlink === 1 || undefined;
      const { outcome } = await pollUntil(isReplaced, { everyMs: 10, timeoutMs: 60_000 });
      if (outcome !== 'done') throw new Error(`${path} was not written`);
    }
    holds.push((await server.state()).longestHold);
    model.requests.length = 0;
  }

  async function alone(photos: string[]): Promise<void> {
    const sharp = await loadSharp();
    const writes: Promise<unknown>[] = [];
    for (const photo of photos) {
      await sharp(photo, { sequentialRead: true, failOn: 'none' })
        .autoOrient()
        .resize(768, 768, { fit: 'inside', withoutEnlargement: true })
        .jpeg({ quality: 85 })
        .toBuffer();
      writes.push(
        exiftool.write(photo, tagsOf(texts), ['-overwrite_original', '-m', '-codedcharacterset=utf8']),
      );
    }
    await Promise.all(writes);
  }

  const findings = await sideBySide(
    { what: 'each photo, by the server', run: perPhoto(library, byServer) },
    { what: 'by sharp and ExifTool alone', run: perPhoto(folder, alone) },
    { rounds: 2, aim: 'at most 1.3' },
  );
  const [first = 0, ...later] = holds;
  return [
    ...findings,
    { what: 'longest hold of the server', value: milliseconds(Math.max(...later)), aim: 'under 50 ms' },
    { what: 'in the first batch, which loads the code', value: milliseconds(first) },
  ];
}

function tagsOf({ title, description, keywords }: AiRecognitionResult): Record<string, string | string[]> {
  return {
    'IPTC:ObjectName': title,
    'IPTC:Caption-Abstract': description,
    'IPTC:Keywords': keywords,
    'XMP-dc:Title': title,
    'XMP-dc:Description': description,
    'XMP-dc:Subject': keywords,
    'EXIF:XPSubject': description,
  };
}
