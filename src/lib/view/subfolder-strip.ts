import { useCallback } from 'react';
import { usePersistedChoice } from '../shell/page-storage';

const COLLAPSED = '1';
const EXPANDED = '0';

/** Whether the strip of subfolders above the grid is folded away, as this browser remembers it. */
export function useSubfolderStripCollapsed(): [boolean, (collapsed: boolean) => void] {
  const [choice, choose] = usePersistedChoice(
    'cvo:subfolder-strip-collapsed',
    [COLLAPSED, EXPANDED],
    EXPANDED,
  );
  const setCollapsed = useCallback(
    (collapsed: boolean) => choose(collapsed ? COLLAPSED : EXPANDED),
    [choose],
  );
  return [choice === COLLAPSED, setCollapsed];
}

/** The small actions at the end of the strip. */
export const SUBFOLDER_CHIP_CLASS =
  'inline-flex h-6 items-center gap-1 rounded-sm border border-dashed px-2 text-xs text-muted-foreground hover:bg-hover hover:text-foreground';
