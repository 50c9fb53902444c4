/* Files that Corvalo itself changes, by whatever page or task. Unlike other programs' changes, these move no file in a list. */

type Listener = (paths: readonly string[], isAnotherFile: boolean) => void;
const listeners = new Set<Listener>();

/** Also hears where another file has come to a path, which has a place of its own. */
export function onOwnWrites(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** To be called before a listing tells of the change. */
export function noteOwnWrites(paths: readonly string[], isAnotherFile = false): void {
  for (const listener of listeners) listener(paths, isAnotherFile);
}
