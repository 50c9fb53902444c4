const LONG_PRESS_MS = 500;
export const TAP_SLOP_PX = 6;

export interface Point {
  clientX: number;
  clientY: number;
}

export const distance = (a: Point, b: Point) => Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY);

/** Adds listeners that all go with the signal, and that may prevent scrolling, which React's own cannot. */
export function listenTo(element: HTMLElement, signal: AbortSignal) {
  return <Name extends keyof HTMLElementEventMap>(
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
  ) => element.addEventListener(name, listener, { signal, passive: name === 'touchstart' });
}

/** Hears a finger, or the mouse, rest on the element. The click that ends such a press reaches nobody. */
export function attachLongPress(
  element: HTMLElement,
  signal: AbortSignal,
  onHold: (target: Element) => void,
): void {
  const on = listenTo(element, signal);
  let timer: ReturnType<typeof setTimeout> | undefined;
  let start: Point | undefined;
  let hasFired = false;
  const cancel = () => clearTimeout(timer);

  on('pointerdown', (event) => {
    cancel();
    if (!event.isPrimary || event.button !== 0) return;
    hasFired = false;
    start = event;
    const target = event.target as Element;
    timer = setTimeout(() => {
      hasFired = true;
      onHold(target);
    }, LONG_PRESS_MS);
  });
  on('pointermove', (event) => start && distance(start, event) > TAP_SLOP_PX && cancel());
  for (const name of ['pointerup', 'pointercancel', 'pointerleave'] as const) on(name, cancel);
  signal.addEventListener('abort', cancel);
  on('contextmenu', (event) => event.preventDefault());
  // By now a sheet may lie under the finger, and the click would press one of its buttons.
  on('touchend', (event) => hasFired && event.cancelable && event.preventDefault());
  on('keydown', () => {
    hasFired = false;
  });
  element.addEventListener('click', (event) => hasFired && event.stopImmediatePropagation(), {
    signal,
    capture: true,
  });
}
