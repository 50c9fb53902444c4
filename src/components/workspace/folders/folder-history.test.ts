import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, it } from 'vitest';
import { createFolderHistory, useRecentFolders } from './folder-history';

beforeEach(() => localStorage.clear());

it('goes back and forward, and forgets what lay ahead when another folder is opened', () => {
  const { push, back, forward, followMove } = createFolderHistory();
  expect(back()).toBeUndefined();
  for (const folder of ['/a', '/b', '/c']) push(folder);
  expect([back(), back(), back(), forward()]).toEqual(['/b', '/a', undefined, '/b']);
  push('/d');
  expect([forward(), back()]).toEqual([undefined, '/b']);
  followMove('/a', '/moved');
  expect(back()).toBe('/moved');
});

it('keeps the last thirty folders for the next visit', () => {
  localStorage.setItem('recent-folders', '["/a", 1, null, "/b"]');
  const { result } = renderHook(useRecentFolders);
  expect(result.current.recentFolders).toEqual(['/a', '/b']);
  act(() => result.current.addRecent('/b'));
  expect(result.current.recentFolders).toEqual(['/b', '/a']);
  act(() => {
    for (let at = 0; at < 30; at++) result.current.addRecent(`/${at}`);
  });
  expect(result.current.recentFolders).toHaveLength(30);
  expect(renderHook(useRecentFolders).result.current.recentFolders[0]).toBe('/29');
});

it('folders that moved are found in their new place, once', () => {
  localStorage.setItem(
    'recent-folders',
    JSON.stringify(['c:\\photos\\2024\\Beach', 'D:\\Archive\\2024\\beach']),
  );
  const { result } = renderHook(useRecentFolders);
  act(() => result.current.followMove('C:\\Photos\\2024', 'D:\\Archive\\2024'));
  expect(result.current.recentFolders).toEqual(['D:\\Archive\\2024\\Beach']);
});
