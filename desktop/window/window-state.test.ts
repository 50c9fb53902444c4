/*
 * Checks how a stored window state is read back, fitted to the displays and kept up to date.
 * Loading works on real files, in a new folder for each test, so nothing is stored until the test
 * writes it. Tracking runs on a stub window and fake timers, which pins a write to the
 * millisecond.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { centred, loadWindowState, saveWindowStateSync, trackWindow, type WindowState } from './window-state';

/**
 * The displays lie side by side: this one ends at x 1920, where the second begins, and that one
 * ends at 3200.
 */
const SCREEN = { x: 0, y: 25, width: 1920, height: 1055 };
const SECOND = { x: 1920, y: 0, width: 1280, height: 1024 };
const DEFAULTS = { width: 1400, height: 900 };
const FALLBACK = { ...DEFAULTS, isMaximized: false };

let file: string;

beforeEach(() => {
  file = join(mkdtempSync(join(homedir(), 'window-')), 'window-state.json');
});

describe('what was stored', () => {
  const left = { width: 1000, height: 700, x: 100, y: 100, isMaximized: true };

  // A window 1000 wide at x -1000 ends at 0, and one at 3200 starts where the second display ends.
  // Neither overlaps a display, so the place is dropped while size and isMaximized stay. One
  // unusable measure replaces both width and height.
  it.each([
    ['is restored', left, left],
    ['is nothing', null, FALLBACK],
    ['is a list', [1], FALLBACK],
    ['is too narrow', { ...left, width: 399 }, { ...left, ...DEFAULTS }],
    ['is no size', { ...left, height: '700' }, { ...left, ...DEFAULTS }],
    [
      'is larger than any display',
      { ...left, width: 5000, height: 5000 },
      { ...left, width: 1920, height: 1055 },
    ],
    ['is on the second display', { ...left, x: 2500 }, { ...left, x: 2500 }],
    ['is on a display that has gone', { ...left, x: 3200 }, { width: 1000, height: 700, isMaximized: true }],
    ['only touches a display', { ...left, x: -1000 }, { width: 1000, height: 700, isMaximized: true }],
    ['is no truth value', { ...left, isMaximized: 'true' }, { ...left, isMaximized: false }],
  ])('%s', (_, stored, expected) => {
    writeFileSync(file, JSON.stringify(stored));
    expect(loadWindowState(file, DEFAULTS, [SCREEN, SECOND])).toEqual(expected);
  });

  it('is missing or broken', () => {
    expect(loadWindowState(file, DEFAULTS, [SCREEN])).toEqual(FALLBACK);
    writeFileSync(file, '{"width": 10');
    expect(loadWindowState(file, DEFAULTS, [SCREEN])).toEqual(FALLBACK);
  });
});

it('puts a window without a place into the middle, and never beyond a small screen', () => {
  // Across, (1920 - 1400) / 2 is 260; down, 25 + (1055 - 900) / 2 is 102.5, rounded up to 103.
  expect(centred(FALLBACK, [SCREEN])).toEqual({ ...FALLBACK, x: 260, y: 103 });
  expect(centred(FALLBACK, [{ x: 0, y: 0, width: 1366, height: 728 }])).toMatchObject({
    x: 0,
    width: 1366,
    height: 728,
  });
});

describe('following the window', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('writes when the window has come to rest, and at once when it closes', () => {
    const listeners = new Map<string, () => void>();
    let state: WindowState = { x: 1, y: 2, width: 800, height: 600, isMaximized: false };
    const window = {
      state: () => state,
      on: (event: string, listener: () => void) => listeners.set(event, listener),
    };
    const stored = () => JSON.parse(readFileSync(file, 'utf8')) as WindowState;
    saveWindowStateSync(file, state);
    trackWindow(window, file);

    // The change at 200 starts the 300 milliseconds again: at 499 the file still holds x 1, at 500
    // it holds 50.
    state = { ...state, x: 50 };
    listeners.get('stateChange')?.();
    vi.advanceTimersByTime(200);
    listeners.get('stateChange')?.();
    vi.advanceTimersByTime(299);
    expect(stored().x).toBe(1);
    vi.advanceTimersByTime(1);
    expect(stored().x).toBe(50);

    // No time passes here, so the close itself has to write.
    state = { ...state, isMaximized: true };
    listeners.get('close')?.();
    expect(stored()).toEqual(state);
  });
});
