/*
 * Plays scripted closes, page answers, reloads and pauses against a CloseGuard on fake timers.
 * Each table row goes through play, which builds a new guard over three counters and returns them
 * for comparison. They count how often the page was asked, a close was held and the window was
 * closed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CloseDecision } from '../../common/desktop-bridge';
import { CloseGuard } from './close-guard';

type Step = 'close' | 'reload' | CloseDecision | number;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Plays the steps (a number lets that many milliseconds pass) and tells what became of the window. */
function play(steps: Step[]) {
  const seen = { asked: 0, held: 0, closed: 0 };
  const guard = new CloseGuard<NodeJS.Timeout>({
    preventDefault: () => seen.held++,
    sendCloseRequested: () => seen.asked++,
    closeWindow: () => {
      seen.closed++;
      // Closing comes back into the guard while approveAndClose is still running. The approval is
      // set before closeWindow is called, so this close is not held; in the other order held would
      // be one higher.
      guard.handleClose();
    },
    setTimer: setTimeout,
    clearTimer: clearTimeout,
  });
  for (const step of steps) {
    if (step === 'close') guard.handleClose();
    else if (step === 'reload') guard.handlePageReplaced();
    else if (typeof step === 'number') vi.advanceTimersByTime(step);
    else guard.handleDecision(step);
  }
  return seen;
}

// In the second row the close at 4000 is held but does not restart the timer, which fires at 5000:
// asked 1, held 2, closed 1.
it.each<[string, Step[], ReturnType<typeof play>]>([
  ['asks once for several closes', ['close', 'close', 'close', 4999], { asked: 1, held: 3, closed: 0 }],
  ['closes without an answer', ['close', 4000, 'close', 1000], { asked: 1, held: 2, closed: 1 }],
  ['waits as long as the page wants', ['close', 'defer', 600_000, 'close'], { asked: 1, held: 2, closed: 0 }],
  ['closes when the work is done', ['close', 'defer', 600_000, 'quit'], { asked: 1, held: 1, closed: 1 }],
  ['ignores an answer that comes too late', ['close', 5000, 'quit'], { asked: 1, held: 1, closed: 1 }],
  [
    'asks again after a cancelled close',
    ['close', 'cancel', 'close', 5000],
    { asked: 2, held: 2, closed: 1 },
  ],
  ['takes a cancel as final', ['close', 'cancel', 'quit', 9000], { asked: 1, held: 1, closed: 0 }],
  ['holds nothing once it has agreed', ['close', 'quit', 'close'], { asked: 1, held: 1, closed: 1 }],
  [
    'asks the page that replaced a waiting one',
    ['close', 'defer', 'reload', 5000],
    { asked: 2, held: 1, closed: 1 },
  ],
  ['asks no new page without need', ['close', 'cancel', 'reload', 9000], { asked: 1, held: 1, closed: 0 }],
])('%s', (_, steps, seen) => {
  expect(play(steps)).toEqual(seen);
});
