import { isFolderRow, type TreeRow } from '../rows/tree-rows';

type KeyCommand =
  | { kind: 'focus'; row: TreeRow }
  /** Opens or closes it, without opening the folder in the grid. */
  | { kind: 'toggle'; row: TreeRow };

/** What a key does while the focus is on a row; nothing for keys that are not the tree's. */
export function commandOf(key: string, row: TreeRow, rows: readonly TreeRow[]): KeyCommand | undefined {
  const focusable = rows.filter(({ kind }) => kind !== 'unavailable');
  const at = focusable.indexOf(row);
  const focus = (target: TreeRow | undefined) => ({ kind: 'focus' as const, row: target ?? row });
  const canOpen = row.kind === 'group' || (isFolderRow(row) && row.canOpen);
  switch (key) {
    case 'ArrowDown':
      return focus(focusable[at + 1]);
    case 'ArrowUp':
      return focus(focusable[at - 1]);
    case 'Home':
      return focus(focusable[0]);
    case 'End':
      return focus(focusable.at(-1));
    case 'ArrowRight':
      if (canOpen && !row.open) return { kind: 'toggle', row };
      return focus(focusable.slice(at + 1, at + 2).find(({ level }) => level > row.level));
    case 'ArrowLeft':
      if (canOpen && row.open) return { kind: 'toggle', row };
      return focus(focusable.slice(0, at).findLast(({ level }) => level < row.level));
  }
  return undefined;
}
