import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { normalizePath } from '../../../common/paths';
import { parentFolderOf } from '../files/paths';

/* Which files an action covers, and which are being worked on already: every screen counts by these rules. */

type WorkedOnFile = Pick<EnrichedFile, 'path' | 'metadataComplete' | 'processingState'>;

export function isFileInAiWork({ processingState }: Pick<WorkedOnFile, 'processingState'>): boolean {
  return processingState === 'processing' || processingState === 'queued';
}

/** Several agencies may have a file at once, and the AI beside them. */
export function isFileSubmittingTo(
  { processingAgencies }: Pick<EnrichedFile, 'processingAgencies'>,
  agency: TrackedAgency,
): boolean {
  return Boolean(processingAgencies?.includes(agency));
}

/** Only files known to be incomplete: one that was never read may be complete. */
export function filesNeedingAi<File extends WorkedOnFile>(files: readonly File[] = []): File[] {
  return files.filter((file) => file.metadataComplete === false && !isFileInAiWork(file));
}

export function countFilesNeedingAi(files?: readonly WorkedOnFile[]): number {
  return filesNeedingAi(files).length;
}

export function filesNotInAiWork<File extends WorkedOnFile>(files: readonly File[] = []): File[] {
  return files.filter((file) => !isFileInAiWork(file));
}

/** How many a press on Generate would describe: the selection, or else what is incomplete among the others. */
export function countFilesToDescribe(
  selected: readonly WorkedOnFile[],
  others?: readonly WorkedOnFile[],
): number {
  return selected.length > 0 ? filesNotInAiWork(selected).length : countFilesNeedingAi(others);
}

/** What the rules read of a task of the coordinator. */
interface Task {
  type: string;
  status: string;
  files?: readonly string[];
}

const AI_TASK_ACTIVE_STATUSES: readonly string[] = ['queued', 'waiting-ai', 'running', 'stopping'];

/** The files of all AI tasks that are not over, as a set of path keys. */
export function activeAiTaskPaths(tasks: readonly Task[] = []): Set<string> {
  const active = tasks.filter(
    ({ type, status }) => type === 'ai' && AI_TASK_ACTIVE_STATUSES.includes(status),
  );
  return new Set(active.flatMap(({ files = [] }) => files.map(normalizePath)));
}

export function anyFileInAiWork(files: readonly WorkedOnFile[], activePaths?: ReadonlySet<string>): boolean {
  return files.some((file) => isFileInAiWork(file) || activePaths?.has(normalizePath(file.path)));
}

/** The folder that uploads work on. The search tab shows files of many folders, and so has none. */
export function actionFolderForTab(leftTab: string, openFolder: string | null): string | null {
  return leftTab === 'search' ? null : openFolder;
}

export interface FolderGrouping {
  groupByFolder: boolean;
  /** Takes all files as one group when they are not grouped. */
  folder: string | null;
}

export function aiEnqueueScopeForTab(leftTab: string, openFolder: string | null): FolderGrouping {
  return { groupByFolder: leftTab === 'search', folder: actionFolderForTab(leftTab, openFolder) };
}

interface FolderFiles {
  folder: string;
  files: string[];
}

/** An AI task works in one folder; this makes the tasks' files out of a list of paths. */
export function groupPathsByFolder(
  paths: readonly string[],
  { groupByFolder, folder }: FolderGrouping,
): FolderFiles[] {
  if (!groupByFolder) return folder && paths.length ? [{ folder, files: [...paths] }] : [];
  const groups = new Map<string, string[]>();
  for (const path of paths) {
    const parent = parentFolderOf(path);
    const files = groups.get(parent);
    if (files) files.push(path);
    else groups.set(parent, [path]);
  }
  return Array.from(groups, ([parent, files]) => ({ folder: parent, files }));
}
