import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { notify } from '../../../../lib/shell/toast';
import { unlockGridEdits, useGridEditLock } from '../../../../lib/view/grid-edit-lock';
import {
  askMoveConsent,
  endEditModeAfterMove,
  folderMoveErrorText,
  type MoveConsent,
  movedFolderPath,
  refuseFolderMoveIfBusy,
  useConfirmExitEditBeforeMove,
} from './move-consent';

vi.mock('../../../../lib/shell/toast', () => ({ notify: { error: vi.fn(), warning: vi.fn() } }));

const t = (key: string) => key;

beforeEach(() => {
  vi.clearAllMocks();
  unlockGridEdits();
});

test.each([
  ['another move runs', true, [], 'errors:folders.moveInProgress'],
  [
    'a file in it is submitted',
    false,
    ['c:/a/b.jpg/.submission'],
    'workspace:folderTree.moveWhileProcessing',
  ],
  ['work goes on elsewhere', false, ['c:/ab/.ai'], undefined],
])('a folder move while %s', (_case, moveRunning, markers, message) => {
  expect(refuseFolderMoveIfBusy(moveRunning, 'C:\\A', new Set(markers), t)).toBe(message !== undefined);
  expect(vi.mocked(notify.error).mock.calls).toEqual(message ? [[message]] : []);
});

test.each([
  ['D:\\Dest\\', 'D:\\Dest\\Shoot'],
  ['E:\\', 'E:\\Shoot'],
  ['/dest', '/dest/Shoot'],
])('moved to %s, the folder is %s', (destination, expected) => {
  expect(movedFolderPath('C:\\X\\Shoot', destination)).toBe(expected);
});

test('an error names what the server adds, and says nothing twice', () => {
  const translate = (_key: string, values?: Record<string, unknown>) => String(values?.defaultValue);
  expect(folderMoveErrorText({ code: 'x', message: 'Disk full' }, translate)).toBe('Disk full');
  expect(folderMoveErrorText({ code: 'x', message: 'Disk full' }, () => 'Failed')).toBe('Failed — Disk full');
  const message = 'ENOSPC: no space left on device';
  expect(folderMoveErrorText({ code: 'x', message }, () => 'Failed')).toBe(`Failed (${message})`);
});

test('the move starts again with the answer, and is not asked about twice', () => {
  const reruns: unknown[] = [];
  const confirmBeforeMove = (_source: string, proceed: (consent?: MoveConsent) => void) => proceed();
  const rerun = (request: object) => reruns.push(request);
  expect(askMoveConsent({ confirmBeforeMove }, { source: '/a', target: '/b' }, rerun)).toBe(true);
  expect(reruns).toEqual([{ source: '/a', target: '/b', consent: null }]);
  expect(askMoveConsent({ confirmBeforeMove }, { source: '/a', consent: null }, rerun)).toBe(false);
});

function editIn(openFolder: string, confirmExitEdit: (onConfirm: () => void) => void) {
  return renderHook(() => ({
    edit: useGridEditLock(),
    confirmBeforeMove: useConfirmExitEditBeforeMove(openFolder, confirmExitEdit),
  })).result;
}

test('asks only before the folder that is being edited moves', () => {
  const ask = vi.fn();
  const proceed = vi.fn();
  const page = editIn('C:\\A\\B', ask);
  page.current.confirmBeforeMove('C:\\A', proceed);
  expect(proceed).toHaveBeenCalledTimes(1);

  act(() => page.current.edit.lock());
  page.current.confirmBeforeMove('C:\\Other', proceed);
  expect(proceed).toHaveBeenCalledTimes(2);
  page.current.confirmBeforeMove('C:\\A', proceed);
  expect(proceed).toHaveBeenCalledTimes(2);
  expect(ask).toHaveBeenCalledTimes(1);
});

test('who agreed to leave the edit hears no more of it, but a later edit is not lost silently', () => {
  const consents: (MoveConsent | undefined)[] = [];
  const page = editIn('/a', (onConfirm) => onConfirm());
  const { lock, setDirtyCount } = page.current.edit;
  act(lock);
  page.current.confirmBeforeMove('/a', (consent) => consents.push(consent));
  act(() => endEditModeAfterMove(consents[0], t));
  expect(notify.warning).not.toHaveBeenCalled();
  expect(page.current.edit.locked).toBe(false);

  act(lock);
  act(() => setDirtyCount(2));
  act(() => endEditModeAfterMove(consents[0], t));
  expect(notify.warning).toHaveBeenCalledWith('workspace:folderTree.moveEndedEditModeDirty', {
    duration: Infinity,
  });
  expect(page.current.edit.locked).toBe(false);
});
