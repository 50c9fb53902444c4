import { useLayoutEffect } from 'react';

let focusedBefore: Element | null = null;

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
    return () => {
      focusedBefore = null;
      page?.removeAttribute('inert');
    };
  }, []);
  return null;
}
