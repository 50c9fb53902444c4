import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { flushPendingSettingWrites } from '../../lib/client/pending-writes';
import { useDraft } from './draft';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('keeps what is typed while an earlier text is being written, and writes it after the next pause', async () => {
  const written: string[] = [];
  let finish = () => {};
  const write = (text: string) => {
    written.push(text);
    return new Promise<void>((resolve) => {
      finish = resolve;
    });
  };
  const { result, rerender, unmount } = renderHook(({ stored }) => useDraft(stored, write), {
    initialProps: { stored: '' },
  });
  act(() => result.current.edit('a'));
  act(() => result.current.edit('ab'));
  await act(() => vi.advanceTimersByTimeAsync(500));
  act(() => result.current.edit('abc'));
  rerender({ stored: 'ab' });
  await act(async () => finish());
  expect(result.current.text).toBe('abc');
  expect(written).toEqual(['ab']);

  let isFlushed = false;
  void flushPendingSettingWrites().then(() => {
    isFlushed = true;
  });
  expect(written).toEqual(['ab', 'abc']);
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(isFlushed).toBe(false);
  // The server stayed with its own value.
  await act(async () => finish());
  expect([isFlushed, result.current.text]).toEqual([true, 'ab']);

  act(() => result.current.edit('abcd'));
  unmount();
  expect(written).toEqual(['ab', 'abc', 'abcd']);
});
