import { join, resolve } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { TaskType } from '../../../../common/jobs/jobs';
import { broadcastFolderChanged } from '../broadcast';
import {
  addTask,
  claimTask,
  clearFinished,
  forgetErrorsOf,
  getTask,
  listTasks,
  markFileCompleted,
  onTaskFinished,
  readTasks,
  removeTask,
  repointTasks,
  setCurrentFile,
  updateTaskStatus,
} from './processing-queue';
import { getAgenciesAtWork, getProcessingInfoForFiles } from './processing-state';
import { describeAsRequested } from './text-requests';
import { setLostTextsHook } from './waiting-submissions';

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

test('who asks for more texts than a page before gets them, and the file is described once', async () => {
  const ask = (options: object) =>
    addTask({ type: 'ai', folder: '/p', files: ['a.jpg'], options: { ...options } });
  const [missing, harbour] = [{ onlyMissing: true }, { keywordsOverride: 'harbour' }];
  const asked = [missing, missing, {}, missing, harbour, harbour, {}, { keywordsOverride: 'island' }].map(
    ask,
  );
  expect(asked.map(({ files }) => files.length)).toEqual([1, 0, 1, 0, 1, 0, 0, 1]);
  const ofJob = addTask({ type: 'ai', folder: '/p', files: ['a.jpg', 'b.jpg'], stepId: 'step-1' });
  const whileAtIt = await describeAsRequested('/P/a.jpg', missing, async (wanted) => {
    expect(wanted).toEqual({ keywordsOverride: 'island', onlyMissing: false });
    return ask(harbour);
  });
  expect(listTasks().map(({ id }) => id)).toEqual([ofJob.id, whileAtIt.id]);
});

test('a task for a whole folder follows that folder', () => {
  const ids = ['/p/Trip', '/p/Trip 2'].map((folder) => add('adobe', [], folder).id);
  repointTasks(
    (key) => key === '/p/trip',
    ({ files }) => ({ folder: '/moved', files }),
  );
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

test('a Stop that comes when its task is over is that of the run which it has reached', () => {
  const [over, next] = [add('adobe').id, add('adobe').id];
  claimTask(over);
  onTaskFinished('adobe');
  claimTask(next);
  updateTaskStatus(over, 'stopping');
  onTaskFinished('adobe', undefined, undefined, { stopped: true });
  expect([over, next].map((id) => getTask(id)?.status)).toEqual(['done', 'stopped']);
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

test('finished tasks of a batch stay for the next one of it, and while the AI has more of it to do', () => {
  const part = (type: TaskType, batchGroup: string) => addTask({ type, folder: '/p', batchGroup }).id;
  const described = part('ai', 'job-1');
  for (const batch of ['job-1', 'job-1', 'job-2']) updateTaskStatus(part('adobe', batch), 'done');
  const left = () => listTasks(({ type }) => type === 'adobe').map(({ batchGroup }) => batchGroup);
  expect(left()).toEqual(['job-1', 'job-1', 'job-2']);
  updateTaskStatus(described, 'done');
  updateTaskStatus(part('adobe', 'job-2'), 'done');
  expect(left()).toEqual(['job-2', 'job-2']);
  add('adobe');
  expect(left()).toEqual([undefined]);
});

test('a card that names what was left behind stays until it was read, and work begins that was asked for later', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const lost = { files: ['a.jpg'] };
  const { createdAt } = addTask({ type: 'adobe', folder: '/p', status: 'error', leftBehind: lost });
  for (const [askedAt, isRead, count] of [
    [createdAt + 1, false, 2],
    [createdAt - 1, true, 2],
    [createdAt, true, 1],
  ] as const) {
    vi.setSystemTime(createdAt + 1);
    if (isRead) readTasks();
    const { id } = addTask({ type: 'adobe', folder: '/p', askedAt });
    expect(listTasks()).toHaveLength(count);
    updateTaskStatus(id, 'done');
  }
});

test('a run that broke off is no longer told once the agency has all its files', () => {
  const folder = '/p/Österreich';
  const ended = (files: string[], more: object = {}) =>
    addTask({ type: 'adobe', folder, files, status: 'error', ...more }).id;
  ended(['A.jpg', resolve(folder, 'b.jpg')]);
  const kept = [
    ended(['A.jpg', 'c.jpg']),
    ended(['A.jpg'], { leftBehind: { files: ['c.jpg'] } }),
    ended(['A.jpg'], { type: 'getty' }),
    ended(['A.jpg'], { status: 'done' }),
    // It stands for the whole folder.
    ended([]),
  ];
  const there = ['A.jpg', 'b.jpg'].map((name) => resolve(folder, name));
  forgetErrorsOf('adobe', (paths) => paths.every((path) => there.includes(path)));
  expect(listTasks().map(({ id }) => id)).toEqual(kept);
});

test('a running task says what happens to a file, else the first queued one', () => {
  add('getty', ['c.jpg', 'e.jpg']);
  claimTask(add('ai', ['a.jpg', 'b.jpg', 'c.jpg']).id);
  claimTask(add('shutterstock', ['/p/d.jpg']).id);
  add('ai', ['d.jpg', 'e.jpg']);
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
  add('adobe', ['c.jpg']);
  expect(['/P/a.jpg', '/P/c.jpg'].map(getAgenciesAtWork)).toEqual([[], ['getty', 'adobe']]);
});

test.each([
  [
    'a slice whose files all failed',
    () => onTaskFinished('ai', 'no'),
    ['queued b.jpg', 'error a.jpg', 'queued c.jpg'],
  ],
  [
    'a slice that went well',
    () => onTaskFinished('ai', undefined, undefined, { undescribed: [] }),
    ['queued a.jpg b.jpg', 'queued a.jpg', 'queued c.jpg'],
  ],
  [
    'a stop',
    () => onTaskFinished('ai', undefined, undefined, { stopped: true }),
    ['stopped a.jpg b.jpg', 'stopped a.jpg', 'queued c.jpg'],
  ],
  [
    'a removal by hand',
    ([, second]: string[]) => removeTask(second!),
    ['queued a.jpg b.jpg', 'queued a.jpg', 'queued c.jpg'],
  ],
])('after %s of AI work, what waited for it has this left to send', (_, end, left) => {
  const slices = ['a.jpg', 'b.jpg'].map(
    (file) => addTask({ type: 'ai', folder: '/p', files: [file], batchGroup: 'bg-1' }).id,
  );
  const waiting = [['/p/a.jpg', 'b.jpg'], ['a.jpg'], ['c.jpg']].map((files) => add('getty', files, '/p').id);
  claimTask(slices[0]!);
  end(slices);
  const told = waiting
    .map(getTask)
    .map((task) => `${task?.status} ${task?.files.join(' ').replace('/p/', '')}`);
  expect(told).toEqual(left);
});

test('a stop of a later slice also ends what waits with files that were described before it', () => {
  const slices = ['a.jpg', 'b.jpg'].map(
    (file) => addTask({ type: 'ai', folder: '/p', files: [file], batchGroup: 'bg-1' }).id,
  );
  const waiting = add('getty', ['a.jpg'], '/p').id;
  expect(claimTask(waiting)).toBe(false);
  for (const id of slices) {
    claimTask(id);
    onTaskFinished('ai', undefined, undefined, { stopped: id === slices[1] });
  }
  expect([getTask(waiting)?.status, claimTask(waiting)]).toEqual(['stopped', false]);
});

test.each([
  ['skipped', (id: string) => updateTaskStatus(id, 'stopping'), { stopped: true }],
  ['failed', () => onTaskFinished('ai', 'no model'), { reason: 'no model' }],
])(
  'of AI work that was %s, jobs lose the files that were not described, nor are still to be',
  (_, end, why) => {
    const lose = vi.fn();
    setLostTextsHook(lose);
    onTestFinished(() => setLostTextsHook(null));
    const names = Array.from({ length: 10 }, (_, at) => `${at}.jpg`);
    const { id } = add('ai', names, '/p');
    claimTask(id);
    for (const name of names.slice(0, 3)) markFileCompleted('ai', `/p/${name}`);
    addTask({ type: 'ai', folder: '/p', files: ['9.jpg'], options: { keywordsOverride: 'harbour' } });
    end(id);
    expect(lose.mock.calls).toEqual([[names.slice(3, 9).map((name) => join('/p', name)), why]]);
  },
);

test('a burst of changes announces its folder once', async () => {
  claimTask(add('adobe', ['a.jpg', 'b.jpg'], '/burst').id);
  for (const file of ['/burst/a.jpg', '/burst/b.jpg']) markFileCompleted('adobe', file);
  const told = () => vi.mocked(broadcastFolderChanged).mock.calls.filter(([folder]) => folder === '/burst');
  await expect.poll(told).toHaveLength(1);
});
