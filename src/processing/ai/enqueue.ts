import { useMemo, useSyncExternalStore } from 'react';
import { groupBy } from '../../../common/group-by';
import { hasTexts } from '../../../common/library/own-texts';
import type { EnrichedFile } from '../../../common/library/records';
import { activeAiTaskPaths, type FolderGrouping, groupPathsByFolder } from '../../lib/agencies/work-scope';
import { checkPreflight } from '../../lib/ai/preflight';
import { flushPendingSettingWrites } from '../../lib/client/pending-writes';
import { numbersOf } from '../../lib/files/numbers';
import { type AddTaskOptions, addTask } from '../tasks/starting';
import { isFinished } from '../tasks/task';
import { allTasks, deleteTasks, findTask, ofAllTasks, taskStore } from '../tasks/task-store';

/* How files are handed to the AI when no submission follows. */

export interface EnqueueOptions extends Pick<AddTaskOptions, 'keywordsOverride'> {
  /** Called before the first task is added. */
  onBeforeEnqueue?: (paths: string[]) => void;
  /** Leaves what somebody has written. */
  onlyMissing?: boolean;
}

/** What an editor needs to start AI work and to know of it. */
export interface AiDispatch {
  /** Resolves to the paths that were queued, once it is known that the AI can run. */
  run: (files: readonly EnrichedFile[]) => Promise<string[]>;
  activePaths: ReadonlySet<string>;
}

interface AiRequest extends AddTaskOptions {
  folder: string;
}

/**
 * The server hears at once what is asked for, so that all that is to wait for it does, and the first batch loads the
 * model. That may take minutes, in which the page asks whether the AI can run and shows the answer. Resolves to that.
 */
async function startAiWork(requests: readonly AiRequest[]): Promise<boolean> {
  // The server works with what is stored, so what was typed a moment ago goes first. A refusal has been shown.
  await flushPendingSettingWrites();
  const added = Promise.all(requests.map(({ folder, ...options }) => addTask('ai', folder, options)));
  // The tasks that the server has taken on bear the ids of its rows by now.
  const idsOfUnknown = async () => new Set((await added).flat().filter(findTask));
  const canRun = await checkPreflight(async () => (await idsOfUnknown()).size === 0);
  if (!canRun) {
    const unknown = await idsOfUnknown();
    // No batch will ever end them.
    deleteTasks(({ id }) => unknown.has(id), 'error');
  }
  return canRun;
}

/**
 * Resolves to the paths that were queued, or to none when the AI cannot run. It replaces the texts that are shown now.
 * What a photo without any gets until its turn comes, perhaps from another program, is left.
 */
export async function enqueueAi(
  files: readonly EnrichedFile[],
  scope: FolderGrouping,
  { onBeforeEnqueue, onlyMissing, keywordsOverride }: EnqueueOptions = {},
): Promise<string[]> {
  const numbers = numbersOf(files);
  const requests = groupBy(files, (file) => onlyMissing || !showsTexts(file)).flatMap(([isAdding, alike]) => {
    const paths = alike.map(({ path }) => path);
    const wanted = { numbers, keywordsOverride, onlyMissing: isAdding };
    return groupPathsByFolder(paths, scope).map((group) => ({ ...group, ...wanted }));
  });
  const paths = requests.flatMap((request) => request.files);
  if (paths.length === 0) return [];
  onBeforeEnqueue?.(paths);
  return (await startAiWork(requests)) ? paths : [];
}

/** What the AI is writing just now, or has written since the folder was read, is known before its texts are. */
const showsTexts = (file: EnrichedFile) =>
  file.processingState === 'processing' || file.metadataComplete || hasTexts(file);

export function enqueueByFolder(files: readonly EnrichedFile[], options?: EnqueueOptions) {
  return enqueueAi(files, { groupByFolder: true, folder: null }, options);
}

/** Changes when AI tasks come or go, not with their progress. */
export const aiWorkSignature = ofAllTasks((tasks) =>
  tasks
    .filter((task) => task.type === 'ai' && !isFinished(task))
    .map(({ id, files }) => `${id}:${files.length}`)
    .join(),
);

/** The path keys of the files of all AI tasks that are not over. */
export function useActiveAiPaths(): ReadonlySet<string> {
  const signature = useSyncExternalStore(taskStore.subscribe, aiWorkSignature);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it stands for the tasks
  return useMemo(() => activeAiTaskPaths(allTasks()), [signature]);
}
