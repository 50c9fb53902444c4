/*
 * Runs the screen actions against a stubbed server and the real screen state. Each request is
 * noted in requests and answered by whatever answer holds at that time, so a test sets answer
 * first, then acts, then compares the requests, the notices and the callbacks.
 */
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { serve } from '../../../../tests/page/serve';
import { notify } from '../../../lib/shell/toast';
import { answerQuestion } from '../state/questions';
import { screen, startState } from '../state/screen-state';
import { createScreenActions } from './screen-actions';

const requests: [string, unknown][] = [];
/**
 * Called anew for each request, which lets a test change the server's reply halfway.
 */
let answer: () => Response;
const rescan = vi.fn();
const onReplaced = vi.fn();
const services = { queryClient: new QueryClient(), t: (key: string) => key, rescan, onReplaced };
/**
 * One instance serves all the tests, so the pastes it remembers are not reset between them, unlike
 * the screen state.
 */
const actions = createScreenActions(() => services);

beforeEach(() => {
  requests.length = 0;
  rescan.mockClear();
  screen.set({ ...startState(), selectedFolder: '/open' });
  serve({
    '*': (body, url) => {
      requests.push([url.pathname, body]);
      return answer();
    },
  });
  for (const kind of ['error', 'success'] as const) vi.spyOn(notify, kind).mockImplementation(() => {});
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it('pastes into the open folder or another, as often as wanted, and says what it could not', async () => {
  // Only setTimeout is faked: promises go on as usual, while the time in which a paste counts as a
  // repeat stands still until the test moves it.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  screen.set({ copiedFiles: ['/a.jpg'] });
  answer = () => Response.json({ copied: [], errors: [] });
  // A double click means one.
  await Promise.all([actions.pasteFiles(), actions.pasteFiles()]);
  // No time has passed, so this is still a repeat and sends nothing. The next one names another
  // folder and goes through.
  await actions.pasteFiles();
  await actions.pasteFiles('/other');
  expect(requests).toEqual([
    ['/api/files/copy', { files: ['/a.jpg'], targetFolder: '/open' }],
    ['/api/files/copy', { files: ['/a.jpg'], targetFolder: '/other' }],
  ]);
  expect(notify.error).not.toHaveBeenCalled();

  // Of seven errors five are listed, the first and the four lines that the pattern counts, which
  // leaves 7 - 5 = 2 for the last line.
  const errors = Array.from({ length: 7 }, (_, at) => ({ file: `${at}.jpg`, error: 'full' }));
  answer = () => Response.json({ copied: [], errors });
  // Without this step the same files and folder would still count as the earlier paste, and no
  // request would go out.
  vi.advanceTimersByTime(500);
  await actions.pasteFiles();
  expect(vi.mocked(notify.error).mock.calls[0]?.[0]).toMatch(/0\.jpg: full\n(.*\n){4}…and 2 more$/);

  answer = () => Response.json({ error: { code: 'x.y', message: 'No such folder' } }, { status: 400 });
  vi.advanceTimersByTime(500);
  await actions.pasteFiles();
  expect(notify.error).toHaveBeenLastCalledWith('errors:x.y');
});

it('replaces nothing before the user agrees', async () => {
  answer = () => Response.json({ updatedCount: 3 });
  actions.replaceInFolder('cat', 'dog', ['title'], false);
  answerQuestion(false);
  expect(requests).toEqual([]);
  expect(onReplaced).not.toHaveBeenCalled();
  actions.replaceInFolder('cat', 'dog', ['title'], false);
  answerQuestion(true);
  // The replacement goes on after answerQuestion has returned, so its notice has to be waited for.
  await vi.waitFor(() => expect(notify.success).toHaveBeenCalledWith('workspace:grid.replaced'), 60_000);
  expect(requests[0]?.[1]).toEqual({
    find: 'cat',
    replace: 'dog',
    scope: ['title'],
    caseSensitive: false,
    folder: '/open',
  });
  expect(onReplaced).toHaveBeenCalledOnce();
});

it('reads a folder anew once at a time, and again after a failure', async () => {
  answer = () => Response.json({});
  const first = actions.forceRescanFolder();
  // The first call has set refreshing before it had to wait for anything, so this one returns
  // without doing any work.
  await actions.refreshFolder();
  expect(rescan).not.toHaveBeenCalled();
  await first;
  expect(requests.map(([path]) => path)).toEqual([
    '/api/thumbnails/clear-folder',
    '/api/metadata/refresh-folder',
  ]);
  expect(rescan).toHaveBeenCalledTimes(1);

  answer = () => Response.json({}, { status: 500 });
  await actions.forceRescanFolder();
  // The failure came before the rescan, hence still one call, and refreshing is false again,
  // without which the next refresh would do nothing.
  expect([rescan.mock.calls.length, screen.get().refreshing]).toEqual([1, false]);
  await actions.refreshFolder();
  expect(rescan).toHaveBeenCalledTimes(2);
});
