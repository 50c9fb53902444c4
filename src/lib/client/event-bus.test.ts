import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { onServerEventsResumed } from './event-bus';

const sources: FakeSource[] = [];
class FakeSource {
  readyState = 0;
  onerror = () => {};
  onopen = () => {};
  close = vi.fn();
  constructor() {
    sources.push(this);
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('EventSource', FakeSource);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it('tells when the server is back, also when the browser had given up', () => {
  const resumed = vi.fn();
  onServerEventsResumed(resumed);
  const [first] = sources as [FakeSource];
  first.onopen();
  expect(resumed).not.toHaveBeenCalled();
  first.onerror();
  first.onopen();
  expect(resumed).toHaveBeenCalledOnce();
  vi.runAllTimers();
  expect(sources).toHaveLength(1);

  first.readyState = 2;
  first.onerror();
  vi.runAllTimers();
  sources[1]?.onopen();
  expect(resumed).toHaveBeenCalledTimes(2);
});

it('connects anew when a phone that was put away is taken up again', () => {
  const resumed = vi.fn();
  onServerEventsResumed(resumed);
  const connections = sources.length;
  const putAway = (mainPointer: string, ms: number) => {
    vi.stubGlobal('matchMedia', (query: string) => ({ matches: query === `(pointer: ${mainPointer})` }));
    const hidden = vi.spyOn(document, 'hidden', 'get');
    for (const isHidden of [true, false]) {
      hidden.mockReturnValue(isHidden);
      document.dispatchEvent(new Event('visibilitychange'));
      vi.advanceTimersByTime(ms);
    }
    return sources.length - connections;
  };
  expect([putAway('fine', 60_000), putAway('coarse', 4000), putAway('coarse', 6000)]).toEqual([0, 0, 1]);
  expect(sources.at(-2)?.close).toHaveBeenCalledOnce();
  expect(resumed).not.toHaveBeenCalled();
  sources.at(-1)?.onopen();
  expect(resumed).toHaveBeenCalledOnce();

  // A retry that waits meanwhile would end the new connection.
  Object.assign(sources.at(-1)!, { readyState: 2 }).onerror();
  vi.setSystemTime(Date.now() + 60_000);
  document.dispatchEvent(new Event('visibilitychange'));
  vi.advanceTimersByTime(10_000);
  expect(sources.length - connections).toBe(2);
});
