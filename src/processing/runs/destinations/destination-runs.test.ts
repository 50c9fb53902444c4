import { act } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type {
  DestinationRunResult,
  DestinationView,
  RunState,
} from '../../../../common/agencies/deliveries/destinations';
import { refuse, serve } from '../../../../tests/page/serve';
import { serveEvents } from '../../../../tests/page/server-events';
import { fileAt, inPage } from '../../../../tests/page/test-page';
import { notify } from '../../../lib/shell/toast';
import { initI18n, type Translate } from '../../../lib/text/i18n';
import { registerRunRefresh } from '../run-refresh';
import { destinationRunsOf } from './destination-runs';
import { ftpRunEnd } from './ftp-summary';
import { useFtpDestinationRun } from './use-destination-run';
import { useFtpDestinationUpload } from './use-destination-upload';

const NAS = { id: 'nas', name: 'NAS', lastFolder: '/in', running: false } as DestinationView;
const SENT = { name: 'a.jpg', ok: true };
const REFUSED = { name: 'b.jpg', ok: false, reasonCode: 'refused' as const, detail: '553' };
const GOING: RunState = {
  runId: 'r1',
  running: true,
  progress: { step: 'transfer', i: 1, n: 2, file: 'a.jpg' },
  result: null,
  error: null,
};

function finished(change: Partial<DestinationRunResult>): RunState {
  const usual = {
    host: 'nas.test',
    remoteDir: '/in',
    total: 1,
    durationMs: 0,
    stopped: null,
    files: [SENT],
    cut: [],
    warnings: [],
  };
  return {
    ...GOING,
    running: false,
    progress: null,
    result: { ...usual, csv: { state: 'none', names: [], failed: [] }, ...change },
  };
}

test.each<[Partial<DestinationRunResult>, string, string, string]>([
  [{ durationMs: 59_600 }, '1 file sent to /in', 'success', '1 file sent to nas.test /in in 1 min'],
  [
    { durationMs: 3_725_000, csv: { state: 'sent', names: ['x.csv'], failed: [] } },
    '1 file + CSV sent to /in',
    'success',
    'in 1 h 2 min',
  ],
  [
    { csv: { state: 'failed', names: [], failed: [{ name: 'x.csv', reason: 'full' }] } },
    '1 file sent to /in · CSV not sent — full',
    'warning',
    '✗ x.csv — full',
  ],
  [{ total: 2, files: [SENT, REFUSED] }, '1 of 2 sent to /in · 1 failed', 'warning', 'it stays unsent'],
  [
    { files: [REFUSED] },
    '0 of 1 sent to /in · 1 failed',
    'error',
    '✗ b.jpg — the server refused the file: 553',
  ],
  [
    { total: 3, files: [], stopped: 'metadata' },
    '0 of 3 sent to /in · stopped',
    'warning',
    '0 of 3 sent · 3 not sent',
  ],
  [
    { total: 2, stopped: 'transfer', csv: { state: 'failed', names: [], failed: [], reason: 'stopped' } },
    '1 of 2 sent to /in · stopped · CSV not sent — Export CSV makes one for what has arrived',
    'warning',
    'nothing was cut off',
  ],
  [
    { total: 4, stopped: 'transfer', cut: ['x', 'y', 'z'].map((name) => ({ name, deleted: false })) },
    '1 of 4 sent to /in · stopped',
    'warning',
    'x, y and z were cut off — could not delete',
  ],
  [
    {
      total: 3,
      stopped: 'transfer',
      cut: [
        { name: 'x', deleted: true },
        { name: 'y', deleted: false },
      ],
    },
    '1 of 3 sent to /in · stopped',
    'warning',
    'y was cut off — could not delete',
  ],
])('words %j', (result, text, tone, line) => {
  const { summary, toast } = ftpRunEnd(initI18n().t as Translate, finished(result));
  expect(summary).toMatchObject({ text, tone });
  expect(summary?.details).toContainEqual(expect.stringContaining(line));
  expect(toast).toEqual(tone === 'error' ? text : null);
});

describe('following', () => {
  const toast = vi.spyOn(notify, 'error').mockImplementation(() => {});
  const info = vi.spyOn(notify, 'info').mockImplementation(() => {});
  const pass = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
  let run: RunState | undefined;
  let stopAnswer: object;

  function card() {
    const { client, render } = inPage();
    return { runs: destinationRunsOf(client), view: render(() => useFtpDestinationRun(NAS)).result };
  }

  beforeEach(() => {
    vi.useFakeTimers();
    vi.clearAllMocks();
    run = undefined;
    stopAnswer = {};
    serve({
      'POST /api/ftp-destinations/nas/stop': () => stopAnswer,
      'GET /api/ftp-destination-runs': async () => {
        const runs = { nas: run };
        await new Promise((resolve) => setTimeout(resolve, 100));
        return { runs };
      },
    });
  });

  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  test('an answer that is older than the start does not make the card idle; a newer one does', async () => {
    const { runs, view } = card();
    runs.noteList([NAS]);
    await pass(50);
    act(() => runs.notifyStarted('nas', 'r1', '/p'));
    await pass(60);
    expect(view.current).toMatchObject({ running: true, progress: 'Starting the upload…' });
    await pass(100);
    expect(view.current.running).toBe(false);
  });

  test.each([
    ['was over when the page came', finished({ files: [REFUSED] }), false, 0],
    ['was seen going', GOING, false, 1],
    ['was stopped here', GOING, true, 0],
  ])('a failed run that %s', async (_, first, isStopped, toasts) => {
    const { runs, view } = card();
    run = first;
    runs.noteList([NAS]);
    await pass(100);
    if (isStopped) act(() => view.current.stop());
    run = finished({ files: [REFUSED] });
    await pass(5000);
    expect(view.current.summary?.tone).toBe('error');
    expect(toast).toHaveBeenCalledTimes(toasts);
  });

  test('the message of a failed run goes when the next one begins', async () => {
    const dismiss = vi.spyOn(notify, 'dismiss').mockImplementation(() => {});
    const { runs } = card();
    run = finished({ files: [REFUSED] });
    act(() => runs.notifyStarted('nas', 'r1', '/p'));
    await pass(2000);
    expect(toast.mock.calls[0]?.[1]).toMatchObject({ id: 'run-error:nas' });
    dismiss.mockClear();
    act(() => runs.notifyStarted('nas', 'r2', '/p'));
    expect(dismiss).toHaveBeenCalledExactlyOnceWith('run-error:nas');
  });

  test('the message of a run that fails before its start is answered comes back', async () => {
    const { runs } = card();
    run = GOING;
    runs.noteList([NAS]);
    await pass(100);
    run = finished({ files: [REFUSED] });
    await pass(2000);
    // It takes away what was said before.
    act(() => runs.notifyStarted('nas', 'r1', '/p'));
    await pass(5000);
    expect(toast).toHaveBeenCalledTimes(2);
  });

  test('holds the summary back while the files are read again, but not for ever', async () => {
    const reread = vi.fn(() => new Promise(() => {}));
    const leave = registerRunRefresh(reread);
    const { runs, view } = card();
    run = finished({ total: 2, files: [SENT, REFUSED] });
    act(() => runs.notifyStarted('nas', 'r1', '/p'));
    await pass(2000);
    expect(reread.mock.calls).toEqual([[['a.jpg']]]);
    expect(view.current).toMatchObject({ running: false, summary: null });
    await pass(1200);
    expect(view.current.summary?.text).toContain('1 of 2 sent');
    leave();
  });

  test('Stop can be pressed again after it failed, or did nothing for half a minute', async () => {
    const { runs, view } = card();
    run = GOING;
    runs.noteList([NAS]);
    await pass(100);
    stopAnswer = refuse(500, 'no');
    act(() => view.current.stop());
    await pass(10_000);
    expect(toast).toHaveBeenCalledExactlyOnceWith('Could not stop the upload to NAS. Press Stop again.');

    stopAnswer = {};
    act(() => view.current.stop());
    await pass(29_000);
    expect(view.current).toMatchObject({ stopping: true, progress: 'Stopping…' });
    await pass(1000);
    expect(view.current).toMatchObject({ stopping: false, progress: 'Uploading 1 of 2 → /in · a.jpg' });
    expect(info).toHaveBeenCalledOnce();
  });

  test('a photo that has left since it was chosen is named, though its news close the question', async () => {
    const news = serveEvents();
    serve({
      'POST /api/ftp-destinations/nas/upload': () => {
        news.tell('status', { type: 'files:came', paths: ['/p/a.jpg'] });
        return refuse(409, { code: 'files.leftSinceChosen', message: 'No', params: { name: 'a.jpg' } });
      },
    });
    const files = [fileAt('/p/a.jpg', { number: 1 })];
    const inputs = { folder: '/p', selectedFiles: files, folderFiles: files };
    const { result } = inPage().render(() => useFtpDestinationUpload(NAS, inputs));
    act(() => result.current.openConfirm());
    await act(() => result.current.start('/in', null));
    expect(result.current.confirm).toBeNull();
    expect(toast.mock.calls).toEqual([[expect.stringContaining('Choose it again')]]);
  });
});
