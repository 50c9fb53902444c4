import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SourceState } from '../../../common/library/records';
import {
  knownUnavailableSource,
  noteSourceReadFailure,
  sourceReadGate,
  sourcesReadGate,
} from './source-read-gate';

const { probe, known } = vi.hoisted(() => ({
  probe: vi.fn<(root: string, options?: object) => Promise<SourceState>>(),
  known: new Map<string, SourceState>(),
}));
vi.mock('./source-probe', async (original) => ({
  ...(await original<typeof import('./source-probe')>()),
  probeSourceRoot: probe,
  lastKnownState: (root: string) => known.get(root),
}));
vi.mock('./workspaces', async (original) => {
  const real = await original<typeof import('./workspaces')>();
  const roots = ['/a', '/b', '/c'];
  return {
    ...real,
    findSourceRoot: (path: string) => real.findSourceRoot(path, roots),
    resolveSourceRoots: (paths: string[]) => real.resolveSourceRoots(paths, roots),
  };
});

beforeEach(() => {
  vi.useFakeTimers();
  probe.mockReset();
  known.clear();
});
afterEach(() => {
  vi.useRealTimers();
});

test('goes by the last known state, and looks only at a workspace that was never checked', async () => {
  known.set('/a', 'ok').set('/b', 'denied');
  expect(await sourceReadGate('/a/x.jpg')).toBeUndefined();
  expect(await sourceReadGate('/elsewhere/x.jpg')).toBeUndefined();
  expect(await sourceReadGate('/b/x.jpg')).toEqual({ root: '/b', state: 'denied' });
  expect(probe).not.toHaveBeenCalled();
  expect(['/a/x', '/b/x', '/c/x', '/x'].map(knownUnavailableSource)).toEqual([
    undefined,
    { root: '/b', state: 'denied' },
    undefined,
    undefined,
  ]);
  probe.mockResolvedValue('missing');
  expect(await sourceReadGate('/c/x.jpg')).toEqual({ root: '/c', state: 'missing' });
});

test('the first path of a list whose workspace is away decides the answer', async () => {
  known.set('/a', 'ok').set('/b', 'denied').set('/c', 'missing');
  expect(await sourcesReadGate(['/a/1', '/x/2', '/c/3', '/b/4'])).toEqual({ root: '/c', state: 'missing' });
  expect(await sourcesReadGate(['/a/1', '/x/2'])).toBeUndefined();
});

test('after a failed read everybody waits for one fresh look at the workspace', async () => {
  known.set('/a', 'ok');
  let answer: (state: SourceState) => void = () => {};
  probe.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  noteSourceReadFailure('/a/1.jpg');
  noteSourceReadFailure('/A/2.jpg');
  noteSourceReadFailure('/elsewhere/3.jpg');
  expect(probe).toHaveBeenCalledExactlyOnceWith('/a', { fresh: true });

  const waiting = ['/a/1.jpg', '/a/3.jpg'].map(sourceReadGate);
  answer('unreachable');
  const away = { root: '/a', state: 'unreachable' };
  expect(await Promise.all(waiting)).toEqual([away, away]);
  expect(await sourceReadGate('/a/3.jpg')).toBeUndefined();
});

test('missing files in a workspace that was just seen start no further look', async () => {
  probe.mockResolvedValue('ok');
  noteSourceReadFailure('/b/1.jpg');
  await vi.advanceTimersByTimeAsync(1500);
  noteSourceReadFailure('/b/2.jpg');
  expect(probe).toHaveBeenCalledTimes(1);
  // As people do. It must not hold the next look up.
  vi.setSystemTime(Date.now() - 3_600_000);
  await vi.advanceTimersByTimeAsync(1000);
  noteSourceReadFailure('/b/3.jpg');
  expect(probe).toHaveBeenCalledTimes(2);
});
