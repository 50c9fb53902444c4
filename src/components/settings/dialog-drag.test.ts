import { expect, it } from 'vitest';
import { clampDialogOffset } from './dialog-drag';

const WINDOW = { width: 1000, height: 800 };
const DIALOG = { width: 600, height: 400 };

it.each([
  // wanted, window, dialog, where it ends up
  [{ x: 50, y: -30 }, WINDOW, DIALOG, { x: 50, y: -30 }],
  [{ x: 5000, y: 5000 }, WINDOW, DIALOG, { x: 736, y: 568 }],
  [{ x: -5000, y: -5000 }, WINDOW, DIALOG, { x: -736, y: -216 }],
  [{ x: 5000, y: 0 }, WINDOW, { width: 0, height: 0 }, { x: 5000, y: 0 }],
  // No place satisfies both bounds: the header stays in sight.
  [{ x: 0, y: 0 }, { width: 1000, height: 10 }, DIALOG, { x: 0, y: 179 }],
])('a dialog dragged to %j', (wanted, viewport, dialog, expected) => {
  expect(clampDialogOffset(wanted, viewport, dialog)).toEqual(expected);
});
