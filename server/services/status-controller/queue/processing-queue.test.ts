import { beforeEach, expect, test, vi } from 'vitest';
import type { TaskType } from '../../../../common/jobs/jobs';
import { broadcastFolderChanged } from '../broadcast';
import {
  addTask,
  claimTask,
  clearFinished,
  getTask,
  listTasks,
  markFileCompleted,
  onTaskFinished,
  removeTask,
  repointTasks,
  setCurrentFile,
  updateTaskStatus,
} from './processing-queue';
import { getProcessingInfoForFiles } from './processing-state';

vi.mock('../broadcast', () => ({ broadcastFolderChanged: vi.fn() }));

const add = (type: TaskType, files: string[] = [], folder = '/p/') => addTask({ type, folder, files });

beforeEach(() => {
  for (const { id } of listTasks()) updateTaskStatus(id, 'done');
  clearFinished();
});

test('an AI task loses the files that an active one holds', () => {
  const { id } = add('ai', ['a.jpg']);
  expect(add('ai', ['\\P\\A.jpg'])).toMatchObject({ status: 'done', files: [] });
  expect(add('ai', ['a.jpg', 'b.jpg']).files).toEqual(['b.jpg']);
  expect(add('ai', ['a.jpg'], '/other').files).toEqual(['a.jpg']);
  expect(listTasks()).toHaveLength(3);
  updateTaskStatus(id, 'stopping');
  expect(add('ai', ['a.jpg']).files).toEqual(['a.jpg']);
});

test('a task for a whole folder follows that folder', () => {
  const ids = ['/p/Trip', '/p/Trip 2'].map((folder) => add('adobe', [], folder).id);
  repointTasks('/p/trip', ({ files }) => ({ folder: '/moved', files }));
  expect(ids.map((id) => getTask(id)?.folder)).toEqual(['/moved', '/p/Trip 2']);
});

test('one task holds a type, and cannot be removed until its run has ended it', () => {
  const [first, second] = [add('adobe').id, add('adobe').id];
  expect([first, first, second, add('getty').id].map(claimTask)).toEqual([true, false, false, true]);
  updateTaskStatus(first, 'stopping');
  expect([claimTask(second), removeTask(first)]).toEqual([false, false]);
  onTaskFinished('adobe');
  expect([getTask(first)?.status, claimTask(second), removeTask(first)]).toEqual(['stopped', true, true]);
  onTaskFinished('adobe', 'refused');
  expect(getTask(second)).toMatchObject({ status: 'error', error: 'refused' });
});

test('finished tasks go when work of their type begins anew, not while some is left', () => {
  const ids = [add('adobe').id, add('adobe').id, add('getty').id];
  for (const id of [ids[0]!, ids[2]!]) updateTaskStatus(id, 'done');
  ids.push(add('adobe').id);
  expect(listTasks()).toHaveLength(4);
  for (const id of ids) updateTaskStatus(id, 'error');
  add('adobe');
  expect(listTasks().map(({ type }) => type)).toEqual(['getty', 'adobe']);
});

test('a running task says what happens to a file, else the first queued one', () => {
  add('getty', ['c.jpg', 'e.jpg']);
  claimTask(add('ai', ['a.jpg', 'b.jpg', 'c.jpg']).id);
  add('ai', ['d.jpg', 'e.jpg']);
  claimTask(add('shutterstock', ['/p/d.jpg']).id);
  markFileCompleted('ai', '/p/a.jpg');
  setCurrentFile('ai', '/p/b.jpg');
  expect(
    Object.fromEntries(getProcessingInfoForFiles([...'abcdef'].map((name) => `/P/${name}.jpg`))),
  ).toEqual({
    '/P/b.jpg': { state: 'processing', agency: null },
    '/P/c.jpg': { state: 'queued', agency: null },
    '/P/d.jpg': { state: 'submitting', agency: 'shutterstock' },
    '/P/e.jpg': { state: 'submission-queued', agency: 'getty' },
  });
});

test('a burst of changes announces its folder once', async () => {
  claimTask(add('adobe', ['a.jpg', 'b.jpg'], '/burst').id);
  for (const file of ['/burst/a.jpg', '/burst/b.jpg']) markFileCompleted('adobe', file);
  const told = () => vi.mocked(broadcastFolderChanged).mock.calls.filter(([folder]) => folder === '/burst');
  await expect.poll(told).toHaveLength(1);
});
