import { QueryClient } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { createMetadataSavedInvalidator, deleteKeyBindings } from './files';

afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

test('a burst of saves reads each file again at once and the folder once', () => {
  vi.useFakeTimers();
  const queryClient = new QueryClient();
  const stale: unknown[] = [];
  queryClient.invalidateQueries = async (filters) => void stale.push(filters?.queryKey);
  const onSaved = createMetadataSavedInvalidator(queryClient);

  for (const name of ['a', 'b', 'c']) onSaved(`/photos/${name}.jpg`);
  expect(stale).toEqual(['a', 'b', 'c'].map((name) => ['metadata', `/photos/${name}.jpg`]));
  vi.advanceTimersByTime(300);
  expect(stale.slice(3)).toEqual([['folder-contents', '/photos']]);
});

test('the delete keys rest while a dialog is open or the grid is hidden', () => {
  expect(deleteKeyBindings('linux', true, vi.fn()).map(({ key }) => key)).toEqual(['Delete']);
  const bindings = deleteKeyBindings('darwin', true, vi.fn());
  expect(bindings.map(({ key }) => key)).toEqual(['Delete', 'Backspace']);
  const areActive = () => bindings.every(({ when }) => when());

  expect(areActive()).toBe(true);
  document.body.innerHTML = '<div role="alertdialog" data-state="open"></div>';
  expect(areActive()).toBe(false);
  document.body.innerHTML = '<div role="dialog" data-state="closed"></div>';
  expect(areActive()).toBe(true);
  expect(deleteKeyBindings('linux', false, vi.fn())[0]?.when()).toBe(false);
});
