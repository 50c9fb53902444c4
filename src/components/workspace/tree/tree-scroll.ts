import { type RefObject, useEffect, useRef } from 'react';
import { loadGridViewState, saveGridViewState } from '../../../lib/view/grid-view-state';
import type { TreeRow } from './rows/tree-rows';

const SAVE_DELAY_MS = 300;
/** Branches open one after the other; nobody waits longer than this for a row or an old place. */
const PATIENCE_MS = 5000;

interface TreeScrollOptions {
  scroller: RefObject<HTMLElement | null>;
  /** Whether each group scrolls for itself, which puts another element in the scroller's place. */
  split: boolean;
  rows: readonly TreeRow[];
  /** False while the tree is still growing to the length that it had. */
  isComplete: boolean;
  selectedPath: string | null;
  findSelectedRow: () => Element | undefined;
}

/**
 * Begins where the reader left off, and remembers where that is. In a tree that was never scrolled, the open
 * folder is brought into view instead.
 */
export function useTreeScroll(options: TreeScrollOptions): void {
  const { scroller, split, rows, isComplete, selectedPath, findSelectedRow } = options;
  /** Where to begin; null as soon as the reader or time has moved on. */
  const start = useRef<number | null>(null);
  const hasScrolled = useRef(false);
  const selectedUntil = useRef(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: `split` changes the element
  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const { scrollTop } = loadGridViewState();
    hasScrolled.current = scrollTop > 0;
    start.current = scrollTop > 0 ? scrollTop : null;
    const begin = () => {
      start.current = null;
    };
    const patience = setTimeout(begin, PATIENCE_MS);

    let saving: ReturnType<typeof setTimeout> | undefined;
    const remember = () => {
      if (start.current !== null) return;
      hasScrolled.current = true;
      clearTimeout(saving);
      saving = setTimeout(() => {
        saveGridViewState({ ...loadGridViewState(), scrollTop: element.scrollTop });
      }, SAVE_DELAY_MS);
    };
    element.addEventListener('scroll', remember, { passive: true });
    for (const type of USER_INPUTS) element.addEventListener(type, begin, { passive: true });
    return () => {
      clearTimeout(patience);
      clearTimeout(saving);
      element.removeEventListener('scroll', remember);
      for (const type of USER_INPUTS) element.removeEventListener(type, begin);
    };
  }, [scroller, split]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each row that arrives brings the place nearer
  useEffect(() => {
    if (!scroller.current || start.current === null) return;
    scroller.current.scrollTop = start.current;
    if (isComplete) start.current = null;
  }, [scroller, rows, isComplete]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: it counts from each change of the open folder
  useEffect(() => {
    selectedUntil.current = Date.now() + PATIENCE_MS;
  }, [selectedPath]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the row may be among those that have just arrived
  useEffect(() => {
    const element = scroller.current;
    if (!element || hasScrolled.current || Date.now() > selectedUntil.current) return;
    const row = findSelectedRow();
    if (row && !isWithin(row.getBoundingClientRect(), element.getBoundingClientRect())) {
      row.scrollIntoView({ block: 'center' });
    }
  }, [scroller, rows, selectedPath]);
}

const USER_INPUTS = ['wheel', 'pointerdown', 'keydown', 'touchstart'];

function isWithin(inner: DOMRect, outer: DOMRect): boolean {
  return inner.top >= outer.top && inner.bottom <= outer.bottom;
}
