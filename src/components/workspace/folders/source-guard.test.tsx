import { renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { inPage } from '../../../../tests/page/test-page';
import { SourceUnavailableError } from '../../../lib/files/sources';
import { useFolderStatusRefetch } from '../../../lib/folders/listing/folder-refresh';
import { notify } from '../../../lib/shell/toast';
import { useSourceGuard, useSourceUnavailable } from './source-guard';

vi.mock('../../../lib/shell/toast', () => ({ notify: { error: vi.fn() } }));

const bus = vi.hoisted(() => new Map<string, (event: unknown) => void>());
vi.mock('../../../lib/client/event-bus', () => ({
  subscribeServerEvents: (channel: string, callback: (event: unknown) => void) => {
    bus.set(channel, callback);
    return () => bus.delete(channel);
  },
}));
const tell = (channel: string, event: object) => bus.get(channel)?.(event);

afterEach(() => {
  vi.clearAllMocks();
  vi.useRealTimers();
});

const there = { path: '/a.jpg' };
const away = { path: '/nas/b.jpg', sourceUnavailable: 'denied' as const };

it.each([
  ['open-app', [there], undefined],
  ['open-app', [away], [expect.stringContaining('permission')]],
  [
    'open-app',
    [there, away],
    [
      '1 of 2 selected files is on an unavailable source.',
      { description: expect.stringContaining('permission') },
    ],
  ],
  ['copy-path', [away], undefined],
] as const)('%s with %j', (action, files, message) => {
  const { result } = renderHook(() => useSourceGuard([], () => {}));
  expect(result.current.blockAction(action, files)).toBe(message !== undefined);
  expect(vi.mocked(notify.error).mock.calls).toEqual(message ? [message] : []);
});

it('the workspaces are looked at again when the drive of the open folder goes or comes', () => {
  const onChange = vi.fn();
  const hook = (error: unknown) => useSourceUnavailable(error, () => {}, onChange);
  const { rerender } = renderHook(hook, { initialProps: null as unknown });
  const errors = [
    new Error('Busy'),
    new SourceUnavailableError('/nas', 'missing'),
    new SourceUnavailableError('/nas', 'missing'),
    null,
  ];
  const calls = errors.map((error) => {
    rerender(error);
    return onChange.mock.calls.length;
  });
  expect(calls).toEqual([0, 1, 1, 2]);
});

it('news has the folder read once for many, less often where that takes long, and never breaks off a read', async () => {
  vi.useFakeTimers();
  const { client, render } = inPage();
  const invalidate = vi
    .spyOn(client, 'invalidateQueries')
    .mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 200)));
  render(useFolderStatusRefetch, '/p');
  tell('status', { type: 'something:else' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(invalidate).not.toHaveBeenCalled();
  // Ten a second for 5.2 s: a read of 0.2 s is followed by a rest of 2 s.
  for (let at = 0; at < 52; at++) {
    tell('status', { type: at % 2 ? 'status:changed' : 'approval:changed' });
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(invalidate).toHaveBeenCalledTimes(3);
  expect(invalidate).toHaveBeenLastCalledWith(expect.anything(), { cancelRefetch: false });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(invalidate).toHaveBeenCalledTimes(4);
});
