import { act, renderHook } from '@testing-library/react';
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

it('a burst of news has the folder read once, and other news not at all', () => {
  vi.useFakeTimers();
  const { client, render } = inPage();
  const invalidate = vi.spyOn(client, 'invalidateQueries');
  const { rerender } = render((folder: string) => useFolderStatusRefetch(folder), '/p' as string);
  for (const type of ['status:changed', 'approval:changed', 'status:changed']) {
    act(() => tell('status', { type }));
    vi.advanceTimersByTime(100);
  }
  expect(invalidate).not.toHaveBeenCalled();
  vi.advanceTimersByTime(200);
  expect(invalidate).toHaveBeenCalledOnce();

  tell('status', { type: 'something:else' });
  tell('status', { type: 'status:changed' });
  rerender('/other');
  vi.advanceTimersByTime(1000);
  expect(invalidate).toHaveBeenCalledOnce();
});
