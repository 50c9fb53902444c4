import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { onServerEventsResumed } from './event-bus';

const sources: FakeSource[] = [];
class FakeSource {
  readyState = 0;
  onerror = () => {};
  onopen = () => {};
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
