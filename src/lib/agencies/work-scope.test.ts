import { expect, test } from 'vitest';
import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { ProcessingState } from '../../../common/library/records';
import { sendableFilesFor } from './unsubmitted';
import {
  activeAiTaskPaths,
  aiEnqueueScopeForTab,
  anyFileInAiWork,
  countFilesNeedingAi,
  filesNeedingAi,
  filesNotInAiWork,
  groupPathsByFolder,
  isFileInAiWork,
} from './work-scope';

function file(metadataComplete: boolean | null, processingState: ProcessingState | null = null) {
  return { path: 'C:\\a\\1.jpg', metadataComplete, processingState };
}

test('only files known to be incomplete and not worked on need AI', () => {
  const files = [file(false), file(null), file(true), file(false, 'queued'), file(false, 'submitting')];
  expect(filesNeedingAi(files)).toEqual([files[0], files[4]]);
  expect(countFilesNeedingAi()).toBe(0);
  expect(filesNotInAiWork(files)).toEqual([files[0], files[1], files[2], files[4]]);
});

test.each(['submission-queued', 'processing'] as const)(
  'a file that is "%s" is on its way to each agency that has it in a task, and to no other',
  (processingState) => {
    const busy = { ...file(true, processingState), processingAgencies: ['shutterstock', 'getty'] as const };
    const offered = TRACKED_AGENCIES.filter(
      (agency) =>
        sendableFilesFor([{ ...busy, processingAgencies: [...busy.processingAgencies] }], agency).length,
    );
    expect([isFileInAiWork(busy), offered]).toEqual([processingState === 'processing', ['adobe']]);
  },
);

test('raw files are offered to no agency', () => {
  const files = [{ mediaType: 'raw' as const }, { mediaType: 'photo' as const }];
  expect(sendableFilesFor(files, 'adobe')).toEqual([files[1]]);
});

test('finds a file in a task however its path is spelled, until the task is over', () => {
  const task = (status: string, type = 'ai') => ({ type, status, files: ['c:/A/1.jpg'] });
  const isInWork = (...tasks: ReturnType<typeof task>[]) =>
    anyFileInAiWork([file(false)], activeAiTaskPaths(tasks));
  expect(isInWork(task('stopping'))).toBe(true);
  expect(isInWork(task('done'), task('error'), task('running', 'adobe'))).toBe(false);
});

test('groups search results by their folder, and a folder’s files as one', () => {
  const paths = ['C:\\a\\1.jpg', 'C:\\2.jpg', 'C:\\a\\3.jpg'];
  expect(groupPathsByFolder(paths, aiEnqueueScopeForTab('search', 'C:\\a'))).toEqual([
    { folder: 'C:\\a', files: ['C:\\a\\1.jpg', 'C:\\a\\3.jpg'] },
    { folder: 'C:\\', files: ['C:\\2.jpg'] },
  ]);
  expect(groupPathsByFolder(paths, aiEnqueueScopeForTab('workspaces', 'C:\\a'))).toEqual([
    { folder: 'C:\\a', files: paths },
  ]);
  expect(groupPathsByFolder(paths, aiEnqueueScopeForTab('workspaces', null))).toEqual([]);
});
