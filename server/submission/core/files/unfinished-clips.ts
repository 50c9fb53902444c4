import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { sleep } from '../../../lib/waits';
import { isVideoFile } from '../../../services/sources/scanner';

export const UNFINISHED_TEXT = 'the clip is still being copied or written. Send it again when that is done';

/** Longer than a copy pauses between two writes. */
const LOOK_AGAIN_MS = 300;

/** An upload that is quicker than the copy from a card would take the first part of a clip for the whole. */
export async function findUnfinishedClips(folder: string, names: readonly string[]): Promise<string[]> {
  const clips = names.filter(isVideoFile);
  const look = () => Promise.all(clips.map((name) => stat(join(folder, name)).catch(() => undefined)));
  const before = await look();
  if (!before.some(Boolean)) return [];
  await sleep(LOOK_AGAIN_MS);
  const now = await look();
  return clips.filter((_, place) => {
    const [was, is] = [before[place], now[place]];
    return was && is && (is.size === 0 || was.size !== is.size || was.mtimeMs !== is.mtimeMs);
  });
}
