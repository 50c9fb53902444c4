import { stat } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { getMediaType } from '../../../common/library/media-types';
import { inParallel } from '../../lib/turns/in-parallel';
import { sleep } from '../../lib/waits';
import { isHalfPhoto } from '../../services/metadata/embedded/drafts/jpeg-parts';
import { isVideoFile } from '../../services/sources/scanner';

export const UNFINISHED_TEXT =
  'the file is still being copied or written, or it is damaged. Send it again when it is whole';

/** Longer than a copy pauses between two writes. */
const LOOK_AGAIN_MS = 300;

const FILES_AT_ONCE = 16;

const look = (path: string) => stat(path).catch(() => undefined);
type Look = Awaited<ReturnType<typeof look>>;

/** An upload that is quicker than the copy from a card would take the first part of a file for the whole. */
export async function findUnfinished(folder: string, names: readonly string[]): Promise<string[]> {
  return [...(await findHalfPhotos(folder, names)), ...(await findUnfinishedClips(folder, names))];
}

async function findHalfPhotos(folder: string, names: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  await inParallel(names, FILES_AT_ONCE, async (name) => {
    const path = join(folder, name);
    // What cannot be read is told of by the upload.
    if ((await isHalfPhoto(path).catch(() => false)) || (await isEmptyPhoto(path))) found.push(name);
  });
  return found;
}

/** However old it is: an agency that tells nothing back would not say that it got no picture. */
async function isEmptyPhoto(path: string): Promise<boolean> {
  const type = getMediaType(extname(path));
  return (type === 'photo' || type === 'raw') && (await look(path))?.size === 0;
}

async function findUnfinishedClips(folder: string, names: readonly string[]): Promise<string[]> {
  const clips = names.filter(isVideoFile);
  const lookAtAll = () => Promise.all(clips.map((name) => look(join(folder, name))));
  const before = await lookAtAll();
  if (!before.some(Boolean)) return [];
  await sleep(LOOK_AGAIN_MS);
  const now = await lookAtAll();
  return clips.filter((_, place) => isChanging(before[place], now[place]));
}

/** The same for each file when its turn comes, which mostly takes no time: a clip's first look is had at once. */
export function createUnfinishedCheck(paths: readonly string[]): (path: string) => Promise<boolean> {
  const startedAt = Date.now();
  const first = new Map(paths.filter(isVideoFile).map((path) => [path, look(path)]));
  return async (path) => {
    const before = await first.get(path);
    const isDue = before && Date.now() - startedAt >= LOOK_AGAIN_MS;
    if (isDue && !isChanging(before, await look(path))) return false;
    // It may have become whole since then.
    return (await findUnfinished(dirname(path), [basename(path)])).length > 0;
  };
}

function isChanging(was: Look, is: Look): boolean {
  return !!was && !!is && (is.size === 0 || was.size !== is.size || was.mtimeMs !== is.mtimeMs);
}
