import { basename } from 'node:path';
import type { CutFile } from '../../../common/agencies/deliveries/destinations';
import { sleep } from '../../lib/waits';
import { ftpMessage } from './transfer-error-kinds';

/**
 * The server may still be closing a cut file: Windows then refuses the delete, and elsewhere the file can come
 * back. So the delete is repeated after these pauses, until a look afterwards finds nothing.
 */
const CUT_DELETE_WAITS_MS = [1000, 2000, 3000, 5000, 8000];
const ROUNDS = CUT_DELETE_WAITS_MS.length + 1;

export interface CutDeleteAdapter {
  remove(name: string): Promise<'removed' | 'not-found'>;
  exists(name: string): Promise<boolean>;
}

/** Deletes the partial copies of files that Stop cut off. Never rejects. */
export async function cleanupCutFiles(
  adapter: CutDeleteAdapter,
  names: readonly string[],
  log: (line: string) => void = () => {},
): Promise<CutFile[]> {
  const pending = new Set(names);
  for (const [round, waitMs] of [0, ...CUT_DELETE_WAITS_MS].entries()) {
    if (pending.size === 0) break;
    if (waitMs > 0) await sleep(waitMs);
    for (const name of pending) {
      const obstacle = await deleteAndLook(adapter, name);
      if (obstacle) log(`cut file ${name}: attempt ${round + 1}/${ROUNDS} — ${obstacle}`);
      else pending.delete(name);
    }
  }
  return names.map((name) => ({ name, deleted: !pending.has(name) }));
}

/** Base names in the order in which their files were handed to the upload. */
export function inSendOrder(names: readonly string[], paths: readonly string[]): string[] {
  const places = new Map(paths.map((path, place) => [basename(path), place] as const).reverse());
  return [...names].sort((a, b) => (places.get(a) ?? 0) - (places.get(b) ?? 0));
}

/** Why the file is not known to be gone; nothing when it is. */
export async function deleteAndLook(adapter: CutDeleteAdapter, name: string): Promise<string | undefined> {
  try {
    await adapter.remove(name);
  } catch (error) {
    return `delete failed: ${ftpMessage(error)}`;
  }
  try {
    return (await adapter.exists(name)) ? 'still on the server after the delete' : undefined;
  } catch (error) {
    return `existence check failed: ${ftpMessage(error)}`;
  }
}
