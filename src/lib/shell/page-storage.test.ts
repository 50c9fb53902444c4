/*
 * Checks that a choice survives in storage while it is still offered, and that the hook keeps
 * working when storage throws.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { readPersistedChoice, usePersistedChoice } from './page-storage';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

const CHOICES = ['run', 'apply'] as const;

test('remembers a choice for the next visit, as long as it is offered', () => {
  const { result } = renderHook(() => usePersistedChoice('last', CHOICES, 'run'));
  act(() => result.current[1]('apply'));
  expect(result.current[0]).toBe('apply');
  expect(readPersistedChoice('last', CHOICES, 'run')).toBe('apply');
  // 'apply' is still stored but no longer among the choices, so the fallback wins.
  expect(readPersistedChoice('last', ['run'], 'run')).toBe('run');
});

test('works without storage', () => {
  vi.spyOn(Storage.prototype, 'getItem').mockImplementation(() => {
    throw new Error('denied');
  });
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('full');
  });
  // The failed read yields the fallback, and the failed write leaves the choice in React state.
  const { result } = renderHook(() => usePersistedChoice('last', CHOICES, 'run'));
  act(() => result.current[1]('apply'));
  expect(result.current[0]).toBe('apply');
});
