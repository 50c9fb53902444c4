import { attachLongPress, distance, listenTo, type Point, TAP_SLOP_PX } from './long-press';

const DOUBLE_TAP_MS = 300;

/** Each gets the path of a tile. */
export interface TileActions {
  isSelecting: () => boolean;
  onToggle: (path: string) => void;
  onSingleTap: (path: string) => void;
  onDoubleTap: (path: string) => void;
}

const pathAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-filepath]')?.dataset.filepath : undefined;

/** One set of listeners for all tiles of a grid. Returns what takes them off. */
export function attachTileGestures(grid: HTMLElement, actions: TileActions): () => void {
  const attached = new AbortController();
  dragSelectGesture(grid, attached.signal, actions.onToggle);
  tapGestures(grid, attached.signal, actions);
  return () => attached.abort();
}

/** A long press toggles its tile, and sliding on from it toggles every further one, once in that touch. */
function dragSelectGesture(grid: HTMLElement, signal: AbortSignal, toggle: TileActions['onToggle']): void {
  const on = listenTo(grid, signal);
  let start: Point | undefined;
  /** Null until a long press arms the drag. */
  let seen: Set<string> | null = null;

  attachLongPress(grid, signal, (target) => {
    const path = pathAt(target);
    if (path === undefined) return;
    seen = new Set([path]);
    toggle(path);
  });
  on('touchstart', ({ touches }) => {
    if (touches.length !== 1) return;
    start = touches[0];
    seen = null;
  });
  on('touchmove', (event) => {
    const finger = event.touches[0];
    if (!seen || !start || !finger || event.touches.length > 1) return;
    if (event.cancelable) event.preventDefault();
    if (distance(start, finger) < TAP_SLOP_PX) return;
    const path = pathAt(document.elementFromPoint(finger.clientX, finger.clientY));
    if (path === undefined || seen.has(path)) return;
    seen.add(path);
    toggle(path);
  });
}

function tapGestures(grid: HTMLElement, signal: AbortSignal, actions: TileActions): void {
  const on = listenTo(grid, signal);
  let waiting: { path: string; timer: ReturnType<typeof setTimeout> } | undefined;
  const forget = () => {
    clearTimeout(waiting?.timer);
    waiting = undefined;
  };
  signal.addEventListener('abort', forget);

  on('click', ({ target }) => {
    const path = pathAt(target);
    if (path === undefined) return;
    const isSecond = waiting?.path === path;
    forget();
    if (actions.isSelecting()) return actions.onToggle(path);
    if (isSecond) return actions.onDoubleTap(path);
    const timer = setTimeout(() => {
      forget();
      actions.onSingleTap(path);
    }, DOUBLE_TAP_MS);
    waiting = { path, timer };
  });
  on('keydown', (event) => {
    const path = pathAt(event.target);
    if (path === undefined || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    actions.onToggle(path);
  });
}
