/* The files that an AI step has finished. Should it start again, their texts may have been corrected by hand. */
import { normalizePath } from '../../../common/paths';
import { isRequested } from '../status-controller/queue/text-requests';
import { noteOfFiles } from '../storage/file-notes';
import { forgetUnfinished, listUnfinished, readUnfinished } from '../storage/unfinished-work';
import { getUnfinishedStepIds } from './store';

const KIND = 'described';

export function noteDescribed(stepId: string, absPath: string): void {
  noteOfFiles(KIND, stepId, [...describedBy(stepId), { absPath }]);
}

/** But with those for which a page has asked for other texts since. */
export function withoutDescribed(stepId: string, paths: readonly string[]): string[] {
  const done = new Set(describedBy(stepId).map(({ absPath }) => normalizePath(absPath)));
  return paths.filter((path) => !done.has(normalizePath(path)) || isRequested(normalizePath(path)));
}

export function forgetDescribed(stepId: string): void {
  forgetUnfinished(KIND, stepId);
}

/** Both the files that they have described and those that they went without. */
export function forgetNotesOfGoneSteps(): void {
  const live = getUnfinishedStepIds();
  for (const kind of [KIND, 'left-behind'] as const)
    for (const { id } of listUnfinished(kind)) if (!live.has(id)) forgetUnfinished(kind, id);
}

function describedBy(stepId: string): { absPath: string }[] {
  return JSON.parse(readUnfinished(KIND, stepId) ?? '[]');
}
