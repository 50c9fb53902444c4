import { isAtOrBelow } from '../../../lib/path-key';
import { blockPaths, unblockPaths } from '../../../lib/stream-registry';
import { listSourceRoots } from '../../sources/workspaces';
import { addRoot, removeRoot } from '../watch/folder-watcher';
import { interruptWatches } from '../watch/tree-watcher';

/**
 * Windows moves no folder in which anything is open. So previews of what lies in it end, as does the watch of each
 * workspace in it, and there also that of each folder whose new photos go to the AI. At neither place does a preview
 * begin until the work is done.
 */
export async function withFolderFree<Result>(
  from: string,
  to: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const watched = listSourceRoots().filter((root) => isAtOrBelow(root, from));
  blockPaths([from, to]);
  try {
    await Promise.all(watched.map(removeRoot));
    if (process.platform === 'win32') await interruptWatches(from);
    return await work();
  } finally {
    unblockPaths([from, to]);
    // Those that have moved along are watched at their new place.
    for (const root of listSourceRoots()) if (watched.includes(root)) addRoot(root);
  }
}
