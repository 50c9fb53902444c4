import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { eventStream, serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { getGridDirtyCount, unlockGridEdits, useGridEditLock } from '../../lib/view/grid-edit-lock';
import { onWatchEvent, startWatch, stopWatch, watchStore } from '../../processing/ai/watch';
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

/** The folder that is open when Auto has taken up a file there. */
async function openAfter(folder: string): Promise<string | null> {
  const heard = new Promise<void>((resolve) => {
    const leave = onWatchEvent(() => resolve(leave()));
  });
  send({ type: 'watch:processing', filePath: `${folder}/a.jpg`, fileName: 'a.jpg', timestamp: 0 });
  await act(() => heard);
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
  for (const folder of ['/Lib/A', '/Lib/A', '/Lib/B', '/Lib/A']) seen.push(await openAfter(folder));
  expect(seen).toEqual(['/Lib/A', '/Lib/A', '/Lib/B', '/Lib/B']);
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
  ['types', focusIn('<input>')],
  ['edits a file', focusIn('<div data-edited-file="/Lib/Start/a.jpg"><button></button></div>')],
  ['looks at the large picture', focusIn('<div role="dialog"></div>')],
  ['chooses from a menu', focusIn('<div role="menu"><button></button></div>')],
])('stays with a user who %s, and goes along with the next photo after that', async (_, beginWork) => {
  act(beginWork);
  expect(await openAfter('/Lib/A')).toBe('/Lib/Start');
  document.body.innerHTML = '';
  act(() => screen.set({ selection: new Set() }));
  expect(await openAfter('/Lib/A')).toBe('/Lib/A');
});
