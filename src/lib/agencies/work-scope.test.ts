import { expect, test } from 'vitest';
import type { ProcessingState } from '../../../common/library/records';
import {
  activeAiTaskPaths,
  aiEnqueueScopeForTab,
  anyFileInAiWork,
  countFilesNeedingAi,
  filesNeedingAi,
  filesNotInAiWork,
  groupPathsByFolder,
  isFileInAiWork,
  isFileSubmittingTo,
} from './work-scope';

function file(metadataComplete: boolean | null, processingState: ProcessingState | null = null) {
  const processingAgency = processingState?.startsWith('submi') ? 'getty' : null;
  return { path: 'C:\\a\\1.jpg', metadataComplete, processingState, processingAgency };
}

test('only files known to be incomplete and not worked on need AI', () => {
  const files = [file(false), file(null), file(true), file(false, 'queued'), file(false, 'submitting')];
  expect(filesNeedingAi(files)).toEqual([files[0], files[4]]);
  expect(countFilesNeedingAi()).toBe(0);
  expect(filesNotInAiWork(files)).toEqual([files[0], files[1], files[2], files[4]]);
});

test('AI work and a submission are told apart, and so are agencies', () => {
  const submitting = file(true, 'submission-queued');
  expect(isFileInAiWork(submitting)).toBe(false);
  expect(isFileSubmittingTo(submitting, 'getty')).toBe(true);
  expect(isFileSubmittingTo(submitting, 'adobe')).toBe(false);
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
