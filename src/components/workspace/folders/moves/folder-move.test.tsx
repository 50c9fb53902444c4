import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { refuse, serve } from '../../../../../tests/page/serve';
import { fileAt, inPage } from '../../../../../tests/page/test-page';
import { registerPendingSettingFlush } from '../../../../lib/client/pending-writes';
import { folderContentsKey } from '../../../../lib/client/queries';
import { notify } from '../../../../lib/shell/toast';
import { useScreenFolderMove } from '../../library/tree-surroundings';
import { showFiles } from '../../state/follow-folder';
import { openFolder } from '../../state/navigation';
import { screen } from '../../state/screen-state';
import { selectAnew } from '../../state/selection';
import { useFolderMove, useFollowMovedFolder } from './folder-move';
import { planFolderMove } from './folder-move-plan';
import { moveFilesToFolder } from './move-files';

vi.mock('../../../../lib/shell/toast', () => ({
  notify: { error: vi.fn(), warning: vi.fn(), during: (_text: string, work: unknown) => work },
}));

const request = { source: 'D:\\Photos\\Trip', target: 'E:\\Archive', updateContentType: false };
const NEW_PATH = 'E:\\Archive\\Trip';
let answerMove: (answer: Response | object) => void;
let arrived: number;

beforeEach(() => {
  vi.useFakeTimers();
  arrived = 0;
  serve({
    'POST /api/folders/count': ({ path }) => ({ count: path === request.source ? 200 : arrived }),
    'POST /api/folders/move': () => new Promise((resolve) => (answerMove = resolve)),
  });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

const later = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

async function startMove(onFolderMoved = vi.fn()) {
  const { client, render } = inPage();
  const { result } = render(() => useFolderMove({ onFolderMoved }));
  act(() => result.current.startFolderMove(request));
  await later();
  return { client, result };
}

it('tells how much has arrived, and that it is over', async () => {
  const onFolderMoved = vi.fn();
  const { client, result } = await startMove(onFolderMoved);
  for (const folder of ['D:\\Photos\\Trip\\Day1', 'D:\\Photos']) {
    client.setQueryData(folderContentsKey(folder), {});
  }
  expect(result.current).toMatchObject({ movingFolder: true, moveProgress: null });
  arrived = 120;
  await later(1000);
  expect(result.current.moveProgress).toBe(0.6);
  arrived = 200;
  await later(1000);
  expect(result.current.moveProgress).toBe(0.99);

  answerMove({ path: NEW_PATH });
  await later();
  expect(result.current).toMatchObject({ movingFolder: false, moveProgress: null });
  expect(onFolderMoved).toHaveBeenCalledWith(expect.objectContaining({ newPath: NEW_PATH }));
  expect(client.getQueryData(folderContentsKey('D:\\Photos\\Trip\\Day1'))).toBeUndefined();
  expect(client.getQueryData(folderContentsKey('D:\\Photos'))).toBeDefined();
});

it('a second move has to wait, and who stops waiting hears no more of the first', async () => {
  const onFolderMoved = vi.fn();
  const { result } = await startMove(onFolderMoved);
  act(() => result.current.startFolderMove(request));
  expect(notify.error).toHaveBeenCalledWith(expect.stringContaining('still running'));

  act(() => result.current.cancelMove());
  expect(result.current.movingFolder).toBe(false);
  expect(notify.warning).toHaveBeenCalledOnce();
  answerMove({ path: NEW_PATH });
  await later();
  expect(onFolderMoved).not.toHaveBeenCalled();
});

it('says when the old place could not be cleared, also to who stopped waiting', async () => {
  const { result } = await startMove();
  act(() => result.current.cancelMove());
  answerMove({ path: NEW_PATH, isSourceLeft: true });
  await later();
  expect(notify.warning).toHaveBeenCalledWith(expect.stringContaining(request.source));
});

it('a folder that is lost to the database is not passed over in a toast', async () => {
  const { result } = await startMove();
  answerMove(refuse(500, { code: 'folders.moveDiverged', message: 'Locked' }));
  await later();
  expect(result.current).toMatchObject({
    movingFolder: false,
    divergence: { source: request.source, destination: NEW_PATH, message: 'Locked' },
  });
  expect(notify.error).not.toHaveBeenCalled();
});

it('the screen goes along with the open folder', () => {
  const navigate = vi.fn();
  let expanded: ReadonlySet<string> = new Set(['D:\\Photos', 'D:\\Photos\\Trip\\Day1']);
  const setExpanded = (change: (paths: ReadonlySet<string>) => ReadonlySet<string>) => {
    expanded = change(expanded);
  };
  const broken = () => {
    throw new Error('x');
  };
  const follow = (folder: string) =>
    inPage()
      .render(() => useFollowMovedFolder(folder, navigate, setExpanded, broken, vi.fn()))
      .result.current({ ...request, newPath: NEW_PATH });

  follow('D:\\Photos\\Tripod');
  expect(navigate).not.toHaveBeenCalled();
  expect([...expanded]).toEqual(['D:\\Photos', 'E:\\Archive\\Trip\\Day1']);
  follow('d:\\photos\\trip');
  expect(navigate).toHaveBeenCalledWith(NEW_PATH);
  expect([...expanded].sort()).toEqual([
    'D:\\Photos',
    'E:\\',
    'E:\\Archive',
    'E:\\Archive\\Trip',
    'E:\\Archive\\Trip\\Day1',
  ]);
});

it('a chosen photo stays chosen when its folder is renamed or moved', async () => {
  const list = (folder: string) => showFiles([fileAt(`${folder}/a.jpg`, { number: 1 })]);
  const chosen = () => [...screen.get().selection];
  openFolder('/p');
  list('/p');
  selectAnew(['/p/a.jpg']);
  const follow = { followMove: vi.fn() } as never;
  const { result } = inPage().render(() => useScreenFolderMove(follow, follow, vi.fn()));
  act(() => result.current.handle.followRename?.('/p', '/q'));
  openFolder('/q');
  list('/q');
  expect(chosen()).toEqual(['/q/a.jpg']);

  act(() => result.current.startFolderMove({ source: '/q', target: '/r', updateContentType: false }));
  await later();
  answerMove({ path: '/r/q' });
  await later();
  expect(screen.get().selectedFolder).toBe('/r/q');
  list('/r/q');
  expect(chosen()).toEqual(['/r/q/a.jpg']);
});

const flag = { commercial: false, editorial: false, aiGenerated: false, illustration: false };
const flags = {
  'C:\\A': { ...flag, editorial: true },
  'C:\\A\\ads': { ...flag, commercial: true },
  'C:\\A\\ai': { ...flag, aiGenerated: true },
  'D:\\B': { ...flag, commercial: true },
};

it.each([
  [
    'C:\\A\\x',
    'D:\\B',
    { crossType: true, sourceType: 'Editorial', destType: 'Commercial', destWsRoot: 'D:\\B' },
  ],
  ['C:\\A\\ads', 'D:\\B', { crossType: false }],
  ['C:\\A\\ai', 'D:\\B', { crossType: true, sourceType: 'AI Generated' }],
  ['C:\\A\\x', 'C:\\A\\y', { crossType: false, sourceName: 'x', targetName: 'y' }],
  ['C:\\A\\x', 'C:\\A2\\x', { crossType: false, destType: 'Default', destWsRoot: null }],
  ['C:\\A\\x', 'c:\\a\\X\\deep', null],
  ['C:\\A\\x', 'C:\\A\\x\\', null],
])('moving %s into %s', (source, target, expected) => {
  const plan = planFolderMove(source, target, [{ path: 'C:\\A' }, { path: 'D:\\B' }], flags);
  if (expected) expect(plan).toMatchObject(expected);
  else expect(plan).toBeNull();
});

it.each([
  ['files that lie there already', ['/p/a.jpg', '/p/b.jpg'], '/P/', undefined, undefined],
  [
    'files of which one stays',
    ['/p/a.jpg'],
    '/q',
    { moved: [], errors: [{ file: '/p/a.jpg', error: 'Taken' }] },
    /\na.jpg: Taken$/,
  ],
  ['files while the server is away', ['/p/a.jpg'], '/q', undefined, /moveFailed/],
])('moving %s', async (_case, paths, destination, answer, message) => {
  const move = async () => answer ?? Promise.reject(new Error('Move failed'));
  const asked = serve({ 'POST /api/files/move': move });
  // What was typed for them is stored under their old paths.
  onTestFinished(registerPendingSettingFlush(() => asked.push('typed')));
  const files = paths.map((path) => ({ path }));
  await moveFilesToFolder(files, destination, inPage().client, (key) => key);
  expect(asked).toEqual(message ? ['typed', 'POST /api/files/move'] : []);
  expect(vi.mocked(notify.error).mock.calls).toEqual(message ? [[expect.stringMatching(message)]] : []);
});
