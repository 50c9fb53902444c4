import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { parseRecord } from '../../common/json';

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The size and place that the window has, or returns to, when it is not maximised. */
export interface WindowState extends Rect {
  isMaximized: boolean;
}

/** Without a position the window opens in the middle of the screen. */
export type LoadedWindowState = Omit<WindowState, 'x' | 'y'> & Partial<Pick<Rect, 'x' | 'y'>>;

const MIN_WIDTH = 400;
const MIN_HEIGHT = 300;

/** For the time before the displays are known: the stored place counts wherever it is. */
const EVERYWHERE: Rect = { x: -1e6, y: -1e6, width: 2e6, height: 2e6 };

/**
 * How the window was left, as far as it fits the displays of today: a monitor may be gone. `displays` are their
 * areas without task bars. Never fails.
 */
export function loadWindowState(
  filePath: string,
  defaults: { width: number; height: number },
  displays: readonly Rect[] = [EVERYWHERE],
): LoadedWindowState {
  const stored = readStored(filePath);
  if (!stored) return { ...defaults, isMaximized: false };

  const { x, y, isMaximized } = stored;
  const size = storedSize(stored, displays) ?? defaults;
  const state = { ...size, isMaximized: isMaximized === true };
  if (!isNumber(x) || !isNumber(y)) return state;
  const isOnScreen = displays.some((display) => rectsIntersect(display, { x, y, ...size }));
  return isOnScreen ? { ...state, x, y } : state;
}

/** A state without a place gets one in the middle of the first display. */
export function centred(state: LoadedWindowState, [display]: readonly Rect[]): LoadedWindowState {
  if (state.x !== undefined || !display) return state;
  const width = Math.min(state.width, display.width);
  const height = Math.min(state.height, display.height);
  const x = display.x + Math.round((display.width - width) / 2);
  const y = display.y + Math.round((display.height - height) / 2);
  return { ...state, width, height, x, y };
}

/** By way of a second file: a crash while writing must not leave half a file. */
export function saveWindowStateSync(filePath: string, state: WindowState): void {
  const temporary = `${filePath}.tmp`;
  writeFileSync(temporary, JSON.stringify(state, null, 2));
  renameSync(temporary, filePath);
}

/** Touching edges do not count. */
function rectsIntersect(a: Rect, b: Rect): boolean {
  return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

interface TrackedWindow {
  state(): WindowState;
  on(event: 'stateChange' | 'close' | 'closed', listener: () => void): unknown;
}

/** Writes the state down whenever the window has come to rest, and when it is about to close. */
export function trackWindow(window: TrackedWindow, filePath: string): void {
  let timer: NodeJS.Timeout | undefined;
  const save = () => {
    clearTimeout(timer);
    try {
      saveWindowStateSync(filePath, window.state());
    } catch {
      // The window then opens where it was before: nothing to trouble the user with.
    }
  };
  window.on('stateChange', () => {
    clearTimeout(timer);
    timer = setTimeout(save, 300);
  });
  // Also when somebody then holds the close, and when the window went without asking.
  window.on('close', save);
  window.on('closed', save);
}

function readStored(filePath: string): Record<string, unknown> | undefined {
  try {
    return parseRecord(readFileSync(filePath, 'utf8'));
  } catch {
    return undefined;
  }
}

function storedSize({ width, height }: Record<string, unknown>, displays: readonly Rect[]) {
  if (!isNumber(width) || !isNumber(height) || width < MIN_WIDTH || height < MIN_HEIGHT) return undefined;
  const areas = displays.length > 0 ? displays : [{ width: 1920, height: 1080 }];
  return {
    width: Math.min(width, Math.max(...areas.map((area) => area.width))),
    height: Math.min(height, Math.max(...areas.map((area) => area.height))),
  };
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}
