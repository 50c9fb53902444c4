/*
 * Rows of the folder tree carry their path in `data-folder-path`, so that other screens can point at one.
 */

/** The row that is being dragged, so that a folder is never offered as a target for itself. */
export const draggedFolderPath: { current: string | null } = { current: null };

const FLASH_CLASS = 'search-highlight-flash';
const FLASH_MS = 1500;
const REVEAL_TIMEOUT_MS = 5000;

export function findFolderRow(path: string): Element | null {
  try {
    return document.querySelector(`[data-folder-path="${path.replace(/["\\]/g, '\\$&')}"]`);
  } catch {
    return null;
  }
}

/** Scrolls to the row and lights it up for a moment; false while the tree does not show it. */
export function flashFolderRow(path: string): boolean {
  const row = findFolderRow(path);
  if (!row) return false;
  row.scrollIntoView({ behavior: 'smooth', block: 'center' });
  row.classList.add(FLASH_CLASS);
  setTimeout(() => row.classList.remove(FLASH_CLASS), FLASH_MS);
  return true;
}

/** The same for a row whose branches are still opening. Returns the way out. */
export function flashFolderRowWhenShown(path: string): () => void {
  if (flashFolderRow(path)) return () => {};
  const observer = new MutationObserver(() => {
    if (flashFolderRow(path)) stop();
  });
  const timer = setTimeout(() => observer.disconnect(), REVEAL_TIMEOUT_MS);
  const stop = () => {
    clearTimeout(timer);
    observer.disconnect();
  };
  observer.observe(document.body, { childList: true, subtree: true });
  return stop;
}
