/**
 * For the keys of whatever lies over the page: Enter, Delete or a letter pressed there is not meant for the
 * files behind it. Escape needs it on its way down (`onEscapeKeyDown`), because it removes the layer before
 * the event has come back up, and the page would take it for its own.
 */
export function keepToItself(event: { stopPropagation: () => void }): void {
  event.stopPropagation();
}
