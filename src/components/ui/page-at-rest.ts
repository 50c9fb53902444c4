import { useLayoutEffect } from 'react';

/**
 * Stands in an open menu or list. Those hide the page behind them from screen readers, and what is hidden must not
 * be able to take the focus either.
 */
export function PageAtRest(): null {
  useLayoutEffect(() => {
    const page = document.getElementById('root');
    page?.toggleAttribute('inert', true);
    return () => page?.removeAttribute('inert');
  }, []);
  return null;
}
