import { describedStateAt } from '../status-controller/replaced-files';
import { type Look, lookOf } from './picture';
import { findThumbnailOf } from './thumbnail-cache';

/**
 * By path: what the picture looked like that the index has last read there, and its state. The page asks for the thumbnail of
 * the next one, which takes the place of its own, seconds before the index reads that.
 */
const earlierLooks = new Map<string, { state: string; look: Look }>();

/** To be called before another thumbnail is made. Gives the look, if the picture is described, and had a thumbnail. */
export async function keepEarlierLook(path: string): Promise<Look | undefined> {
  const state = describedStateAt(path);
  if (state === undefined) return undefined;
  const kept = earlierLooks.get(path);
  if (kept?.state === state) return kept.look;
  const [size, mtimeMs] = state.split(' ').map(Number);
  const thumbnail = findThumbnailOf(path, { size, mtimeMs: mtimeMs! });
  const look = thumbnail ? await lookOf(thumbnail) : undefined;
  if (look) earlierLooks.set(path, { state, look });
  return look;
}
