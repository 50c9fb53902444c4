import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { WatchEvent } from '../../../common/ai/watch';
import { eventStream, serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { getGridDirtyCount, unlockGridEdits, useGridEditLock } from '../../lib/view/grid-edit-lock';
import { onWatchEvent, startWatch, stopWatch, watchStore } from '../../processing/ai/watch';
import { taskStore } from '../../processing/tasks/task-store';
import { openFolder } from '../workspace/state/navigation';
import { screen } from '../workspace/state/screen-state';
import { useFollowWatch } from './follow-watch';

vi.mock('../../lib/client/event-bus');

let send: (frame: object) => void;

function switchOn(session?: number): void {
  const stream = eventStream();
  send = stream.send;
  serve({ 'POST /api/ai/watch/start-multi': () => stream.response, 'GET /api/workspaces': () => [] });
  void startWatch(['/Lib'], session);
}

async function tell(type: WatchEvent['type'], filePath: string): Promise<void> {
  const heard = new Promise<void>((resolve) => {
    const leave = onWatchEvent(() => resolve(leave()));
  });
  send({ type, filePath, fileName: 'a.jpg', timestamp: 0 });
  await act(() => heard);
}

/** The folder that is open when Auto has taken up a file there. */
async function openAfter(folder: string): Promise<string | null> {
  await tell('watch:processing', `${folder}/a.jpg`);
  return screen.get().selectedFolder;
}

beforeEach(() => {
  openFolder('/Lib/Start');
  switchOn();
  inPage().render(useFollowWatch);
});

afterEach(() => {
  stopWatch();
  unlockGridEdits();
  vi.unstubAllGlobals();
});

it('goes along to each folder once', async () => {
  const seen: (string | null)[] = [];
  act(() => screen.set({ hasChosen: true }));
  const folders = ['/Lib/A', '/Lib/A', '/Lib/A/.deleted', '/Lib/.deleted-7/C', '/Lib/B', '/Lib/A'];
  for (const folder of folders) seen.push(await openAfter(folder));
  expect(seen).toEqual(['/Lib/A', '/Lib/A', '/Lib/A', '/Lib/A', '/Lib/B', '/Lib/B']);
  // The next press for all files asks first, as it would have in the folder of the user's own.
  expect(screen.get().hasChosen).toBe(true);
});

it('leaves a user alone who has gone elsewhere, until Auto is switched on anew', async () => {
  expect(await openAfter('/Lib/Start')).toBe('/Lib/Start');
  openFolder('/Lib/Own');
  expect([await openAfter('/Lib/Start'), await openAfter('/Lib/New')]).toEqual(['/Lib/Own', '/Lib/Own']);
  // As when a watched folder is renamed.
  switchOn(watchStore.get().session);
  expect(await openAfter('/Lib/New')).toBe('/Lib/Own');
  switchOn();
  expect(await openAfter('/Lib/New')).toBe('/Lib/New');
});

it('calls no photo unprocessed that Auto has described since', async () => {
  const redoable = ['/Lib/a.jpg', '/Lib/b.jpg'].map((path) => ({ path, isInfra: true }));
  const redoablePaths = redoable.map(({ path }) => path);
  taskStore.set({
    aiRunSummary: { redoable, redoablePaths, contentErrors: [], stopReason: null, total: 2, folder: '/Lib' },
  });
  await tell('watch:completed', '/Lib/a.jpg');
  expect(taskStore.get().aiRunSummary?.redoablePaths).toEqual(['/Lib/b.jpg']);
  await tell('watch:completed', '/Lib/b.jpg');
  expect(taskStore.get().aiRunSummary).toBeNull();
});

it('never leaves files that are being edited together', async () => {
  const { lock, setDirtyCount } = inPage().render(useGridEditLock).result.current;
  act(() => {
    lock();
    setDirtyCount(2);
  });
  expect([await openAfter('/Lib/A'), getGridDirtyCount()]).toEqual(['/Lib/Start', 2]);
});

const chooseTwo = () => screen.set({ selection: new Set(['/Lib/Start/a.jpg', '/Lib/Start/b.jpg']) });
const focusIn = (page: string) => () => {
  document.body.innerHTML = page;
  document.querySelector<HTMLElement>('input, button')?.focus();
};

it.each([
  ['has chosen several files', chooseTwo],
  ['searches', () => screen.set({ leftTab: 'search' })],
  ['types', focusIn('<input>')],
  ['edits a file', focusIn('<div data-edited-file="/Lib/Start/a.jpg"><button></button></div>')],
  ['looks at the large picture', focusIn('<div role="dialog"></div>')],
  ['chooses from a menu', focusIn('<div role="menu"><button></button></div>')],
])('stays with a user who %s, and goes along with the next photo after that', async (_, beginWork) => {
  act(beginWork);
  expect(await openAfter('/Lib/A')).toBe('/Lib/Start');
  document.body.innerHTML = '';
  act(() => screen.set({ selection: new Set(), leftTab: 'workspaces' }));
  expect(await openAfter('/Lib/A')).toBe('/Lib/A');
});
