interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

/** How much of the dialog stays in reach, wherever it is dragged. */
const VISIBLE_WIDTH = 64;
const VISIBLE_HEADER = 32;
const HIDDEN_ABOVE = 16;

/** Keeps a dialog that is `offset` away from the window's centre where it can be caught again. */
export function clampDialogOffset(offset: Point, viewport: Size, dialog: Size): Point {
  // Not laid out yet.
  if (dialog.width <= 0 || dialog.height <= 0) return offset;
  const centredLeft = (viewport.width - dialog.width) / 2;
  const centredTop = (viewport.height - dialog.height) / 2;
  return {
    x: limit(
      offset.x,
      VISIBLE_WIDTH - dialog.width - centredLeft,
      viewport.width - VISIBLE_WIDTH - centredLeft,
    ),
    y: limit(offset.y, -HIDDEN_ABOVE - centredTop, viewport.height - VISIBLE_HEADER - centredTop),
  };
}

/** Where the two bounds cross, the lower one holds: the header counts more than the foot. */
const limit = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value));

/** Lets the user drag the dialog by its header, except by the buttons in it. Returns the way out. */
export function makeDraggable(dialog: HTMLElement, header: HTMLElement): () => void {
  let offset: Point = { x: 0, y: 0 };
  let grip: Point | undefined;

  const moveTo = (wanted: Point) => {
    const viewport = { width: window.innerWidth, height: window.innerHeight };
    offset = clampDialogOffset(wanted, viewport, { width: dialog.offsetWidth, height: dialog.offsetHeight });
    dialog.style.translate = `${offset.x}px ${offset.y}px`;
  };

  const ending = new AbortController();
  const { signal } = ending;
  header.addEventListener(
    'pointerdown',
    (event) => {
      if (event.button !== 0 || (event.target as Element).closest('button')) return;
      grip = { x: event.clientX - offset.x, y: event.clientY - offset.y };
      header.setPointerCapture(event.pointerId);
    },
    { signal },
  );
  header.addEventListener(
    'pointermove',
    (event) => grip && moveTo({ x: event.clientX - grip.x, y: event.clientY - grip.y }),
    { signal },
  );
  header.addEventListener(
    'lostpointercapture',
    () => {
      grip = undefined;
    },
    { signal },
  );
  window.addEventListener('resize', () => moveTo(offset), { signal });
  return () => ending.abort();
}
