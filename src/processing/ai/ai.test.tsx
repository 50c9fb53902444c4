import { act, waitFor } from '@testing-library/react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { eventStream, refuse, serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { notify } from '../../lib/shell/toast';
import { useBatchFollower } from './batch-follower';
import { useAiChat } from './chat';
import { useAiSendState } from './send-state';
import { startWatch, stopWatch, watchStore } from './watch';
import { marksAfterSetting, marksAfterToggle } from './watch-marks';
import { type AiWriteLockInputs, isAiWriting, useAiWriteLock } from './write-lock';

afterEach(() => {
  stopWatch();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

describe('watch marks', () => {
  it.each([
    [[], '/Lib', ['/Lib']],
    [['/Lib'], '/Lib/Private', ['/Lib', '!/Lib/Private']],
    [['/Lib', '!/Lib/Private'], '/Lib/Private', ['/Lib']],
    [['/Lib', '!/Lib/Private'], '/Lib/Private/Ok', ['/Lib', '!/Lib/Private', '/Lib/Private/Ok']],
    [['d:/photos', '!d:/photos/old', 'd:/photos2'], 'D:\\Photos', ['d:/photos2']],
  ])('%j, toggled at %s', (marks, folder, expected) => {
    expect(marksAfterToggle(marks, folder)).toEqual(expected);
  });

  it('are set for whole branches, and never by an exclusion', () => {
    expect(marksAfterSetting(['!/A/x', '/C'], ['/A', '/B'], true)).toEqual(['/C', '/A', '/B']);
    expect(marksAfterSetting(['/A'], ['/A/x'], false)).toEqual(['/A']);
  });
});

describe('Auto', () => {
  it('switches off and says why when the drive is away', async () => {
    const said = vi.spyOn(notify, 'error').mockImplementation(() => {});
    const away = { code: 'folders.sourceUnavailable', root: '/Lib', state: 'unreachable' };
    serve({ 'POST /api/ai/watch/start-multi': () => refuse(503, away) });
    await startWatch(['/Lib']);
    expect(watchStore.get().isWatching).toBe(false);
    // Nobody may be there to read it.
    expect(said.mock.calls).toMatchObject([[expect.any(String), { duration: Number.POSITIVE_INFINITY }]]);
  });

  it('keeps the newest events of the newest stream, whose state the one before leaves alone', async () => {
    const [first, second] = [eventStream(), eventStream()];
    const streams = [first, second];
    serve({ 'POST /api/ai/watch/start-multi': () => streams.shift()!.response });
    const replaced = startWatch(['/A']);
    void startWatch(['/B']);
    first.send({ type: 'watch:stopped', folder: '/A' });
    await replaced;
    second.send({ type: 'watch:processing', filePath: '/B/Slow.jpg' });
    for (let at = 0; at < 500; at++) second.send({ type: 'watch:error', filePath: `/B/${at}.jpg` });
    await waitFor(() =>
      expect(watchStore.get().watchEvents.at(-1)?.event).toHaveProperty('filePath', '/B/499.jpg'),
    );
    expect(watchStore.get()).toMatchObject({ isWatching: true, filesInWork: ['/b/slow.jpg'] });
    expect(watchStore.get().watchEvents).toHaveLength(500);
  });

  it('goes on when its connection breaks, until the server has ended it', async () => {
    vi.useFakeTimers();
    const said = vi.spyOn(notify, 'error').mockImplementation(() => {});
    const [first, second] = [eventStream(), eventStream()];
    const unreachable = () => {
      throw new TypeError('Failed to fetch');
    };
    const answers = [() => first.response, unreachable, () => second.response, () => refuse(404, 'Ended')];
    const asked: unknown[] = [];
    serve({ 'POST /api/ai/watch/start-multi': (body) => answers[asked.push(body) - 1]!() });
    void startWatch(['/Lib']);
    await pass(0);
    first.send({ type: 'watch:processing', filePath: '/Lib/a.jpg' });
    await pass(0);
    first.breakOff();
    await pass(2000);
    second.send({ type: 'watch:processing', filePath: '/Lib/b.jpg' });
    await pass(0);
    // Of "a.jpg" nobody knows whether it is still in work.
    expect(watchStore.get()).toMatchObject({ isWatching: true, filesInWork: ['/lib/b.jpg'] });
    expect(said).not.toHaveBeenCalled();
    second.breakOff();
    await pass(1000);
    expect([watchStore.get().isWatching, said.mock.calls.length]).toEqual([false, 1]);
    expect(asked).toEqual([false, true, true, true].map((goesOn) => ({ folders: ['/Lib'], goesOn })));
  });

  it('does not go on once it was switched off meanwhile', async () => {
    vi.useFakeTimers();
    const said = vi.spyOn(notify, 'error').mockImplementation(() => {});
    const { response, breakOff } = eventStream();
    const asked = serve({ 'POST /api/ai/watch/start-multi': () => response });
    const watching = startWatch(['/Lib']);
    await pass(0);
    breakOff();
    await pass(500);
    expect(watchStore.get().isWatching).toBe(true);
    stopWatch();
    await pass(60_000);
    await watching;
    expect([asked.length, said.mock.calls.length]).toEqual([1, 0]);
  });
});

describe('following batches', () => {
  it.each([
    ['a single recognition', { running: true, currentFile: '/a.jpg' }, 0],
    ['a stream that cannot be had', { running: true, pendingPaths: [] }, 3],
  ])('does not spin on %s', async (_, status, attachments) => {
    vi.useFakeTimers();
    const asked = serve({ 'GET /api/ai/batch/status': () => status });
    inPage().render(useBatchFollower);
    await pass(5000);
    expect(asked.filter((route) => route.endsWith('/status'))).toHaveLength(3);
    expect(asked.filter((route) => route.endsWith('/events'))).toHaveLength(attachments);
  });

  it('asks the takeover question only while the batch waits, and sends the answer', async () => {
    const { response, send } = eventStream();
    const answers: object[] = [];
    serve({
      'GET /api/ai/batch/status': () => ({ running: true, pendingPaths: [] }),
      'GET /api/ai/batch/events': () => response,
      'POST /api/ai/ollama/consent': (body) => ({ ok: answers.push(body) > 0 }),
    });
    const { result } = inPage().render(useBatchFollower);
    const ask = async () => {
      send({ status: 'error', needsConsent: true, batchId: 'b1', error: 'Take over?' });
      await waitFor(() => expect(result.current.question?.text).toBe('Take over?'));
    };
    await ask();
    send({ status: 'processing', currentFile: '/a.jpg' });
    await waitFor(() => expect(result.current.question).toBeNull());
    await ask();
    await act(() => result.current.answer('once'));
    expect([answers, result.current.question]).toEqual([[{ batchId: 'b1', choice: 'once' }], null]);
  });
});

describe('the write lock', () => {
  function lockOn() {
    vi.useFakeTimers();
    const onOutsideEngage = vi.fn();
    const idle: AiWriteLockInputs = { file: { path: '/A.jpg', processingState: null }, onOutsideEngage };
    const { client, render } = inPage();
    // The read of the result never ends.
    vi.spyOn(client, 'invalidateQueries').mockReturnValue(new Promise(() => {}));
    const { result, rerender } = render(useAiWriteLock, idle);
    const show = (more: Partial<AiWriteLockInputs> = {}) => rerender({ ...idle, ...more });
    const start = (queued: string[]) => act(() => result.current.runUnderLock(async () => queued));
    return { result, show, start, onOutsideEngage };
  }

  it('holds from the start until the result is read, five seconds at most', async () => {
    const { result, show, start, onOutsideEngage } = lockOn();
    await start(['/a.jpg']);
    const activePaths = new Set(['/a.jpg']);
    show({ activePaths });
    await pass(20_000);
    expect(result.current).toMatchObject({ reason: 'ownRun', phase: 'waiting', showStopHint: true });
    show({ activePaths, file: { path: '/A.jpg', processingState: 'processing' } });
    expect(result.current.phase).toBe('writing');
    show();
    expect(result.current).toMatchObject({ reason: 'settling', phase: 'writing', showStopHint: false });
    expect(isAiWriting('/A.jpg')).toBe(true);
    await pass(5000);
    expect([result.current.locked, isAiWriting('/A.jpg')]).toEqual([false, false]);
    expect(onOutsideEngage).not.toHaveBeenCalled();
  });

  it('lets go when nothing was queued, when the task never shows, and for another file', async () => {
    const { result, show, start } = lockOn();
    await start([]);
    expect(result.current.locked).toBe(false);
    await start(['/A.jpg']);
    expect(result.current.locked).toBe(true);
    await pass(10_000);
    expect(result.current.locked).toBe(false);

    let finish = (_: string[]) => {};
    act(() => void result.current.runUnderLock(() => new Promise((resolve) => (finish = resolve))));
    expect(result.current.reason).toBe('pending');
    show({ file: { path: '/B.jpg', processingState: null } });
    await act(async () => finish(['/A.jpg', '/B.jpg']));
    expect(result.current.locked).toBe(false);
  });

  it('lets go when its task is stopped while the model still loads', async () => {
    const { result, show } = lockOn();
    act(() => void result.current.runUnderLock(() => new Promise(() => {})));
    show({ activePaths: new Set(['/a.jpg']) });
    expect(result.current).toMatchObject({ reason: 'ownRun', showStopHint: true });
    show();
    await pass(5000);
    expect(result.current.locked).toBe(false);
  });

  it('has edits stored once when work starts elsewhere', () => {
    const { show, onOutsideEngage } = lockOn();
    show({ file: { path: '/A.jpg', processingState: 'queued' } });
    show({ file: { path: '/A.jpg', processingState: 'processing' } });
    expect(onOutsideEngage).toHaveBeenCalledOnce();
  });
});

it('confirms a sent selection for a moment, and never the one that came after it', async () => {
  vi.useFakeTimers();
  const { result, rerender } = inPage().render((key: string) => useAiSendState(key), 'a' as string);
  await act(() => result.current.trigger(async () => [1, 2]));
  expect(result.current.state).toEqual({ kind: 'confirmed', count: 2 });
  await pass(2000);
  expect(result.current.state.kind).toBe('idle');
  act(() => void result.current.trigger(() => new Promise((resolve) => setTimeout(resolve, 100, [1]))));
  rerender('b');
  await pass(100);
  expect(result.current.state.kind).toBe('idle');
});

it('chats with the last ten messages, and keeps a question that failed', async () => {
  let history: unknown;
  serve({
    'POST /api/ai/chat': (body) => {
      history = body.history;
      return body.message === 'q6' ? refuse(500, 'Model is away') : { reply: 'yes' };
    },
  });
  const { result } = inPage().render(useAiChat);
  for (const at of [1, 2, 3, 4, 5, 6]) await act(() => result.current.sendMessage(`q${at}`, null));
  expect(history).toHaveLength(10);
  expect(history).toHaveProperty('9', { role: 'user', content: 'q6' });
  expect(result.current).toMatchObject({ error: 'Model is away', isSending: false });
  expect(result.current.messages).toHaveLength(11);
});
