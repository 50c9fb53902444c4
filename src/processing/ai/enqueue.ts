import { useMemo, useSyncExternalStore } from 'react';
import type { EnrichedFile } from '../../../common/library/records';
import { activeAiTaskPaths, type FolderGrouping, groupPathsByFolder } from '../../lib/agencies/work-scope';
import { checkPreflight } from '../../lib/ai/preflight';
import { flushPendingSettingWrites } from '../../lib/client/pending-writes';
import { type ChosenFile, numbersOf } from '../../lib/files/numbers';
import { hasNormalizedPath, toNormalizedPathSet } from '../../lib/files/paths';
import { addTask } from '../tasks/starting';
import { isFinished } from '../tasks/task';
import { allTasks, ofAllTasks, taskStore } from '../tasks/task-store';

/* How files are handed to the AI when no submission follows. */

export interface EnqueueOptions {
  /** Called once the AI is known to be ready, before the first task is added. */
  onBeforeEnqueue?: (paths: string[]) => void;
  /** Leaves what somebody has written. */
  onlyMissing?: boolean;
  /** Tells once everything typed is stored which of the files are still meant. */
  stillMeant?: () => Promise<readonly ChosenFile[]>;
}

/** What an editor needs to start AI work and to know of it. */
export interface AiDispatch {
  /** Resolves to the paths that were queued. */
  run: (files: readonly EnrichedFile[]) => Promise<string[]>;
  activePaths: ReadonlySet<string>;
}

/** The files that are to get texts as soon as the AI has started, which may take minutes. */
const starts = new Map<Promise<boolean>, readonly string[]>();
let timesGivenUp = 0;

/**
 * The server works with what is stored, so what was typed a moment ago goes first. A refusal has been shown. Whoever gets
 * true queues the work at once, so that a submission which has waited comes after it.
 */
export async function prepareAiRun(
  paths: readonly string[] = [],
  lookAgain?: () => Promise<void>,
): Promise<boolean> {
  const before = timesGivenUp;
  const begin = async () => {
    await flushPendingSettingWrites();
    const canRun = await checkPreflight();
    if (canRun) await lookAgain?.();
    return canRun && timesGivenUp === before;
  };
  const start = begin();
  starts.set(start, paths);
  try {
    return await start;
  } finally {
    starts.delete(start);
  }
}

/** What is still to begin begins no more, nor does what waits for it. */
export function giveUpAiStarts(): void {
  timesGivenUp++;
}

/** For files that would leave as they are, if some are to get texts first. Resolves to false when the AI cannot run. */
export function awaitAiStart(paths: readonly string[]): Promise<boolean> | undefined {
  const keys = toNormalizedPathSet(paths);
  const own = [...starts].filter(([, files]) => files.some((path) => hasNormalizedPath(keys, path)));
  if (own.length === 0) return undefined;
  return Promise.all(own.map(([start]) => start)).then((canRun) => canRun.every(Boolean));
}

/** Resolves to the paths that were queued. */
export async function enqueueAi(
  files: readonly ChosenFile[],
  scope: FolderGrouping,
  { onBeforeEnqueue, onlyMissing, stillMeant }: EnqueueOptions = {},
): Promise<string[]> {
  const groupsOf = (meant: typeof files) =>
    groupPathsByFolder(
      meant.map(({ path }) => path),
      scope,
    );
  if (groupsOf(files).length === 0) return [];
  let meant = files;
  const lookAgain = async () => {
    if (stillMeant) meant = await stillMeant();
  };
  const asked = files.map(({ path }) => path);
  if (!(await prepareAiRun(asked, lookAgain))) return [];
  const groups = groupsOf(meant);
  const paths = groups.flatMap((group) => group.files);
  if (paths.length === 0) return [];
  onBeforeEnqueue?.(paths);
  const numbers = numbersOf(meant);
  for (const group of groups) addTask('ai', group.folder, { files: group.files, numbers, onlyMissing });
  return paths;
}

export function enqueueByFolder(files: readonly ChosenFile[], options?: EnqueueOptions) {
  return enqueueAi(files, { groupByFolder: true, folder: null }, options);
}

/** Changes when AI tasks come or go, not with their progress. */
export const aiWorkSignature = ofAllTasks((tasks) =>
  tasks
    .filter((task) => task.type === 'ai' && !isFinished(task))
    .map(({ id, files }) => `${id}:${files.length}`)
    .join(),
);

/** The `aiPathKey`s of the files of all AI tasks that are not over. */
export function useActiveAiPaths(): ReadonlySet<string> {
  const signature = useSyncExternalStore(taskStore.subscribe, aiWorkSignature);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it stands for the tasks
  return useMemo(() => activeAiTaskPaths(allTasks()), [signature]);
}
