import { folderOfRule } from '../../../../common/library/folder-rules';
import { getLogger } from '../../../lib/logger/registry';
import { folderExists } from '../../sources/scanner';
import { checkSourcesFor } from '../../sources/source-probe';
import { listWorkspaces, resolveSourceRoots } from '../../sources/workspaces';
import { readWatchMarks, saveWatchMarks } from '../records/watch-marks';

/** Start-up waits for the prune, so it waits this long at most for any workspace, local disks included. */
const PRUNE_PROBE_MAX_WAIT_MS = 3000;

interface PruneResult {
  pruned: string[];
  kept: string[];
}

/**
 * Drops the marks of AI-watched folders that are gone or lie outside every workspace. A mark is the folder's
 * path; a leading "!" excludes the folder. Marks in a workspace that is away stay.
 */
export async function pruneDeadWatchFolders(): Promise<PruneResult> {
  const marks = readWatchMarks();
  if (marks.length === 0) return { pruned: [], kept: [] };

  const roots = listWorkspaces().map((workspace) => workspace.path);
  const rootOf = resolveSourceRoots(marks.map(folderOfRule), roots);
  const look = { fresh: true, emptyIsAway: true, maxWaitMs: PRUNE_PROBE_MAX_WAIT_MS };
  const checkOf = await checkSourcesFor(rootOf, look);
  const isAway = (mark: string) => (checkOf.get(folderOfRule(mark))?.state ?? 'ok') !== 'ok';

  const lives = await Promise.all(
    marks.map((mark) => isAway(mark) || (rootOf.has(folderOfRule(mark)) && folderExists(folderOfRule(mark)))),
  );
  const kept = marks.filter((_, index) => lives[index]);
  const pruned = marks.filter((_, index) => !lives[index]);

  const away = marks.filter(isAway);
  if (away.length > 0) {
    getLogger('watcher').info(`Kept ${away.length} watch mark(s) under an unavailable source root`, {
      kept: away,
    });
  }
  if (pruned.length > 0) {
    saveWatchMarks(kept);
    getLogger('watcher').info(`Pruned ${pruned.length} dead watch mark(s)`, { pruned });
  }
  return { pruned, kept };
}
