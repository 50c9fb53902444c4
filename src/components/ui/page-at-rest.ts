import { useLayoutEffect } from 'react';
import { createStore, useField } from '../../lib/view/store';

const rest = createStore({ isAtRest: false });
let focusedBefore: Element | null = null;

/** Whether a menu or list is open. A dialog that comes by itself would take the click that was meant for it. */
export const usePageAtRest = () => useField(rest, 'isAtRest');

/** What had the focus when the open menu came up. */
export const focusedBeforeMenu = () => focusedBefore;

/**
 * Stands in an open menu or list. Those hide the page behind them from screen readers, and what is hidden must not
 * be able to take the focus either.
 */
export function PageAtRest(): null {
  useLayoutEffect(() => {
    const page = document.getElementById('root');
    focusedBefore = document.activeElement;
    page?.toggleAttribute('inert', true);
    rest.set({ isAtRest: true });
    return () => {
      focusedBefore = null;
      page?.removeAttribute('inert');
      // What was chosen is known everywhere only after this turn.
      setTimeout(() => rest.set({ isAtRest: page?.hasAttribute('inert') ?? false }));
    };
  }, []);
  return null;
}
