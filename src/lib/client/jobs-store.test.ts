import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, it, vi } from 'vitest';

class FakeEventSource {
  static opened: FakeEventSource[] = [];
  onmessage?: (event: { data: string }) => void;
  onerror?: () => void;

  constructor(readonly url: string) {
    FakeEventSource.opened.push(this);
  }

  say(frame: unknown): void {
    this.onmessage?.({ data: typeof frame === 'string' ? frame : JSON.stringify(frame) });
  }
}

let bus: typeof import('./event-bus');
let store: typeof import('./jobs-store');

/** Both keep their state for the life of a page, so each test gets a page of its own. */
beforeEach(async () => {
  FakeEventSource.opened = [];
  vi.stubGlobal('EventSource', FakeEventSource);
  vi.resetModules();
  bus = await import('./event-bus');
  store = await import('./jobs-store');
});

const connection = () => FakeEventSource.opened[0]!;

it('hands each frame to the subscribers of its channel, over one connection', () => {
  const folders = vi.fn();
  const status = vi.fn();
  const leave = bus.subscribeServerEvents('folders', folders);
  bus.subscribeServerEvents('status', status);
  const payload = { type: 'folder:changed', parentPath: '/a' };
  connection().say({ channel: 'folders', type: 'folder:changed', payload });
  for (const noise of ['{broken', 'null', '5', {}, { channel: 'nobody' }, { channel: 7 }])
    connection().say(noise);
  expect(folders.mock.calls).toEqual([[payload]]);
  expect(status).not.toHaveBeenCalled();

  leave();
  bus.subscribeServerEvents('folders', status);
  connection().say({ channel: 'folders', payload });
  expect(folders).toHaveBeenCalledTimes(1);
  expect(status).toHaveBeenCalledTimes(1);
  expect(FakeEventSource.opened.map(({ url }) => url)).toEqual(['/api/events']);
});

it('knows which agencies run and wait, and renders only when that changes', () => {
  let renders = 0;
  const { result } = renderHook(() => {
    renders += 1;
    return {
      pending: store.usePendingAgencies(),
      running: store.useRunningStepTypes(),
      waiting: store.useSlotWaitAgencies(),
      ai: store.useIsStepRunning('ai'),
    };
  });
  const payload = {
    pendingAgencies: ['shutterstock'],
    steps: [
      { type: 'ai', status: 'running' },
      { type: 'getty', status: 'stopping' },
      { type: 'adobe', status: 'queued' },
      { type: 'getty', status: 'running' },
    ],
    slotWaits: [
      { agency: 'shutterstock', reason: 'previous-run-closing' },
      { agency: 'adobe', reason: 'previous-run-closing' },
      { agency: 'pond5', reason: 'previous-run-closing' },
      { agency: 'getty', reason: 'something else' },
      null,
    ],
  };
  act(() => connection().say({ channel: 'jobs', payload }));
  expect(result.current).toMatchObject({ pending: ['shutterstock'], running: ['getty'], ai: false });
  expect([...result.current.waiting]).toEqual(['adobe', 'shutterstock']);
  expect(renders).toBe(2);

  act(() => connection().say({ channel: 'jobs', payload: { ...payload, jobs: [{ progress: 2 }] } }));
  act(() => connection().say({ channel: 'jobs', payload: null }));
  expect(renders).toBe(2);

  act(() => connection().onerror?.());
  expect(result.current).toMatchObject({ pending: [], running: [] });
  expect(result.current.waiting.size).toBe(0);
  act(() => connection().onerror?.());
  expect(renders).toBe(3);
});
