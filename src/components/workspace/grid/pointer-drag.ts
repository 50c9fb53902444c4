/** Follows the pointer over the whole window until its button goes up. Returns what ends the drag early. */
export function followDrag(
  onMove: (event: PointerEvent) => void,
  onEnd: (event: PointerEvent) => void,
): () => void {
  const listeners = new AbortController();
  const stop = () => listeners.abort();
  const end = (event: PointerEvent) => {
    stop();
    onEnd(event);
  };
  const move = (event: PointerEvent) => {
    // The button can go up where nobody tells us: outside the window, or under a system menu.
    if (event.buttons === 0) end(event);
    else onMove(event);
  };
  window.addEventListener('pointermove', move, listeners);
  window.addEventListener('pointerup', end, listeners);
  window.addEventListener('pointercancel', end, listeners);
  return stop;
}

/** The browser ends a drag with a click on whatever holds both of its ends. Nobody means that click. */
export function swallowClickOfDrag(): void {
  const swallow = (event: Event) => event.stopPropagation();
  window.addEventListener('click', swallow, true);
  // It comes in the same turn as the release, or not at all.
  setTimeout(() => window.removeEventListener('click', swallow, true));
}
