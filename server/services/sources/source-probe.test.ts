import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SourceState } from '../../../common/library/records';
import type { DriveKind } from './drive-table';
import { type Attributes, createSourceProbe, type ProbeOptions } from './source-probe';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubEnv('UV_THREADPOOL_SIZE', undefined);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const folder: Attributes = { dev: 1, isDirectory: () => true };
const file: Attributes = { dev: 1, isDirectory: () => false };
const failure = (code?: string) => Object.assign(new Error('failed'), { code });

/** A disk that answers when the test says so. Roots that begin with "net" or "local" are of that kind. */
function disk(platform: NodeJS.Platform = 'linux') {
  const reads: { path: string; answer(result: Attributes | Error): Promise<unknown> }[] = [];
  const noteRootSettled = vi.fn<(root: string, isAbsent: boolean) => void>();
  const kindOf = (root: string): DriveKind =>
    root.startsWith('net') ? 'network' : root.startsWith('local') ? 'local' : 'unknown';
  const probe = createSourceProbe({
    platform,
    readAttributes: (path) =>
      new Promise((resolve, reject) => {
        const answer = (result: Attributes | Error) => {
          if (result instanceof Error) reject(result);
          else resolve(result);
          return vi.advanceTimersByTimeAsync(0);
        };
        reads.push({ path, answer });
      }),
    kinds: {
      driveKindOf: kindOf,
      isRootAbsent: () => false,
      driveKindWait: () => undefined,
      noteRootSettled,
    },
  });
  /** Starts a probe and keeps its answer. */
  const ask = async (root: string, options?: ProbeOptions) => {
    const asked: { state?: SourceState } = {};
    void probe.probeSourceRoot(root, options).then((state) => {
      asked.state = state;
    });
    await vi.advanceTimersByTimeAsync(0);
    return asked;
  };
  return { ...probe, reads, ask, noteRootSettled };
}

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

test.each<[string, Attributes | Error, SourceState, boolean]>([
  ['a folder', folder, 'ok', false],
  ['a file', file, 'missing', true],
  ['ENOENT', failure('ENOENT'), 'missing', true],
  ['ENOTDIR', failure('ENOTDIR'), 'missing', true],
  ['EACCES', failure('EACCES'), 'denied', false],
  ['EPERM', failure('EPERM'), 'denied', false],
  ['EIO', failure('EIO'), 'unreachable', false],
  ['a failure without a code', failure(), 'unreachable', false],
])('%s gives its state', async (_name, result, state, isAbsent) => {
  const { ask, reads, lastKnownState, noteRootSettled } = disk();
  const asked = await ask('/a');
  expect(lastKnownState('/a')).toBeUndefined();
  await reads[0]?.answer(result);
  expect([asked.state, lastKnownState('/a/')]).toEqual([state, state]);
  expect(noteRootSettled).toHaveBeenCalledExactlyOnceWith('/a', isAbsent);
});

test('repeats an "ok" for 10 s, but never to a fresh probe, and no other state', async () => {
  const { ask, reads } = disk();
  await ask('/a');
  await reads[0]?.answer(folder);
  await pass(9999);
  expect(await ask('/A/')).toEqual({ state: 'ok' });
  expect(reads).toHaveLength(1);
  const fresh = await ask('/a', { fresh: true });
  expect(fresh.state).toBeUndefined();
  await reads[1]?.answer(failure('ENOENT'));
  expect(fresh.state).toBe('missing');
  await ask('/a');
  expect(reads).toHaveLength(3);
});

test('a share that hangs is given up after 3 s, then refused at once until it answers', async () => {
  const { ask, reads, lastKnownState } = disk();
  const first = await ask('net/a', { fresh: true });
  await pass(2500);
  const late = await ask('net/a');
  await pass(499);
  expect([first.state, late.state]).toEqual([undefined, undefined]);
  await pass(1);
  expect([first.state, late.state, lastKnownState('net/a')]).toEqual(Array(3).fill('unreachable'));
  expect(await ask('net/a', { fresh: true })).toEqual({ state: 'unreachable' });
  expect(reads).toHaveLength(1);

  await pass(20_000);
  await reads[0]?.answer(folder);
  expect(lastKnownState('net/a')).toBe('ok');
  expect(await ask('net/a')).toEqual({ state: 'ok' });
});

test('a local disk that answers late is busy, not gone', async () => {
  const { ask, reads, lastKnownState } = disk();
  const view = await ask('local/a');
  const impatient = await ask('local/a', { fresh: true, maxWaitMs: 3000 });
  const fresh = await ask('local/a', { fresh: true });
  await pass(3000);
  expect([view.state, impatient.state, fresh.state]).toEqual(['ok', 'unreachable', undefined]);
  expect(lastKnownState('local/a')).toBeUndefined();
  await pass(11_999);
  expect(fresh.state).toBeUndefined();
  await pass(1);
  expect([fresh.state, lastKnownState('local/a')]).toEqual(['unreachable', undefined]);
  await reads[0]?.answer(failure('ENOENT'));
  expect(lastKnownState('local/a')).toBe('missing');
});

describe('with two shares that hang', () => {
  test('local roots are still checked, and the share without a slot learns nothing', async () => {
    const { ask, reads, lastKnownState, noteRootSettled } = disk();
    await ask('net/a');
    const second = await ask('net/b');
    const local = await ask('local/c');
    expect(reads.map((read) => read.path)).toEqual(['net/a', 'local/c']);
    await reads[1]?.answer(folder);
    expect(local.state).toBe('ok');

    await pass(3000);
    expect([second.state, lastKnownState('net/b')]).toEqual(['unreachable', undefined]);
    expect(noteRootSettled).toHaveBeenCalledTimes(1);

    // The hung check keeps its slot until the system answers; then the other share has its turn.
    const again = await ask('net/b');
    expect(reads).toHaveLength(2);
    await reads[0]?.answer(failure('EIO'));
    await reads[2]?.answer(folder);
    expect(again.state).toBe('ok');
  });

  test('a view of the share without a slot gets its last known state', async () => {
    const { ask, reads } = disk();
    await ask('net/b');
    await reads[0]?.answer(folder);
    await pass(20_000);
    await ask('net/a');
    const view = await ask('net/b');
    const fresh = await ask('net/b', { fresh: true });
    await pass(3000);
    expect([view.state, fresh.state]).toEqual(['ok', 'unreachable']);
  });
});

test('with more threads, shares that hang hold up neither each other nor a local root', async () => {
  vi.stubEnv('UV_THREADPOOL_SIZE', '12');
  const { ask, reads } = disk();
  const roots = ['net/a', 'net/b', 'net/c', 'net/d', 'local/e', 'local/f', 'local/g', 'local/h'];
  for (const root of roots) await ask(root);
  // A quarter for shares, half for all.
  expect(reads.map((read) => read.path)).toEqual(roots.filter((root) => !/[dh]/.test(root.slice(-1))));
});

test('a root of unknown kind counts as a suspect once it has hung', async () => {
  const { ask, reads } = disk();
  await ask('/a');
  await pass(3000);
  await reads[0]?.answer(folder);
  await ask('net/b');
  await ask('/a', { fresh: true });
  expect(reads.map((read) => read.path)).toEqual(['/a', 'net/b']);
});

test.each<[string, number, SourceState]>([
  ['/Volumes/NAS', 1, 'notMounted'],
  ['/volumes/NAS/Photos', 1, 'notMounted'],
  ['/Volumes/NAS', 2, 'ok'],
])('on a Mac %s on device %i beside /Volumes on device 1 is %s', async (root, dev, state) => {
  const { ask, reads, noteRootSettled } = disk('darwin');
  const asked = await ask(root);
  await reads[0]?.answer({ ...folder, dev });
  expect(reads.slice(1).map((read) => read.path)).toEqual([root.slice(0, 8), root.slice(0, 12)]);
  void reads[1]?.answer(folder);
  await reads[2]?.answer({ ...folder, dev });
  expect(asked.state).toBe(state);
  expect(noteRootSettled).toHaveBeenCalledWith(root, state === 'notMounted');
});
