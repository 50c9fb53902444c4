import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { getGridLockEpoch, isGridEditLocked, unlockGridEdits, useGridEditLock } from './grid-edit-lock';

test('one edit is one lock, and leaving it clears what was unsaved', () => {
  let renders = 0;
  const { result } = renderHook(() => {
    renders += 1;
    return useGridEditLock();
  });
  const epoch = getGridLockEpoch();

  act(() => result.current.lock());
  act(() => result.current.lock());
  expect(getGridLockEpoch()).toBe(epoch + 1);
  act(() => result.current.setDirtyCount(3));
  expect(result.current).toMatchObject({ locked: true, dirtyCount: 3 });

  act(unlockGridEdits);
  expect(result.current).toMatchObject({ locked: false, dirtyCount: 0 });
  const rendersBefore = renders;
  act(unlockGridEdits);
  expect(renders).toBe(rendersBefore);

  act(() => result.current.setDirtyCount(2));
  act(unlockGridEdits);
  expect(result.current.dirtyCount).toBe(0);
  expect(isGridEditLocked()).toBe(false);
});
