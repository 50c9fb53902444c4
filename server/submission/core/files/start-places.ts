import { followAtOnce } from '../../../services/library/watch/file-changes';
import { followingMoves, placeNow } from '../../../services/storage/moved-files';

/**
 * Begins a run with its files where they are now. Another program may have moved some a moment ago, and the queue follows
 * only some seconds later: the run would pass them over without a word.
 */
export async function beginWhereFilesAre<Result>(
  paths: readonly string[],
  begin: (places: string[]) => Promise<Result>,
): Promise<Result> {
  const holder = Symbol('start of a run');
  const follow = async () => {
    // What fails here, the run meets again, and tells.
    await followAtOnce(paths).catch(() => {});
    // In this turn, so that no move falls between this holder and the run.
    return { running: begin(paths.map((path) => placeNow(holder, path))) };
  };
  const { running } = await followingMoves(holder, follow, paths);
  return running;
}
