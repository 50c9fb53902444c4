import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { dropRestOfDoubleClick } from '../../../ui/dialog';
import type { TreeGroup } from '../../folders/workspace-groups';
import { type FolderRow, isFolderRow, type TreeRow } from '../rows/tree-rows';
import type { TreeOpening } from '../tree-opening';
import { commandOf } from './tree-keys';

interface TreeInputOptions {
  tree: RefObject<HTMLElement | null>;
  rows: readonly TreeRow[];
  selectedPath: string | null;
  opening: TreeOpening;
  onSelectFolder: (path: string) => void;
  onPressGroup: (group: TreeGroup) => void;
}

const FILE_KEYS = ['F2', 'Delete', 'Backspace'];

/** Mouse and keys of all rows. Rows come and go while one scrolls; the tree around them stays. */
export function useTreeInput(options: TreeInputOptions) {
  const { tree, rows, selectedPath, opening, onSelectFolder } = options;
  const [focusedKey, setFocusedKey] = useState<string | null>(null);
  const [menuKey, setMenuKey] = useState<string | null>(null);
  const byKey = useMemo(() => new Map(rows.map((row) => [row.key, row])), [rows]);
  const selectedKey = useMemo(
    () => rows.find((row) => isFolderRow(row) && row.path === selectedPath)?.key ?? null,
    [rows, selectedPath],
  );
  const activeKey = focusedKey !== null && byKey.has(focusedKey) ? focusedKey : (selectedKey ?? rows[0]?.key);

  const elementOf = (key: string | null) =>
    Array.from(tree.current?.querySelectorAll<HTMLElement>('[data-row]') ?? []).find(
      (element) => element.dataset.row === key,
    );
  const rowOf = (target: EventTarget) => {
    const element = target instanceof Element ? target.closest<HTMLElement>('[data-row]') : null;
    return element?.dataset.row === undefined ? undefined : byKey.get(element.dataset.row);
  };

  // A row that the keys lead to may be out of view and come into the page only now.
  const awaitsFocus = useRef(false);
  useLayoutEffect(() => {
    if (!awaitsFocus.current) return;
    awaitsFocus.current = false;
    elementOf(focusedKey)?.focus();
  });

  /** Tells whether any folder opens or closes. */
  const pressFolder = ({ kind, path, open, canOpen }: FolderRow): boolean => {
    const isSelected = path === selectedPath;
    if (kind === 'root' || !isSelected) onSelectFolder(path);
    if (kind === 'root' && !isSelected) return opening.openRoot(path);
    const turns = canOpen && (isSelected || !open);
    if (turns) opening.toggle(path);
    return turns;
  };
  const press = (row: TreeRow) => {
    if (row.kind === 'group') options.onPressGroup(row.info);
    else if (!isFolderRow(row) || !pressFolder(row)) return;
    // The rest of a double click would turn it back, or press a row that has moved up.
    dropRestOfDoubleClick();
  };

  const run = (command: NonNullable<ReturnType<typeof commandOf>>) => {
    const { kind, row } = command;
    if (kind === 'focus') {
      // A row that has it already is not drawn anew: it would take the focus back from its star, at the next change.
      awaitsFocus.current = row.key !== focusedKey;
      setFocusedKey(row.key);
    } else if (row.kind === 'group') opening.toggleGroup(row.group);
    else if (isFolderRow(row)) opening.toggle(row.path);
  };

  /** After a click on a folder the arrows go on being those of the files. */
  const cameByKey = useRef(false);

  return {
    rowOf,
    elementOf,
    activeKey: activeKey ?? null,
    selectedKey,
    menuRow: menuKey === null ? undefined : byKey.get(menuKey),
    handlers: {
      onPointerDown: () => {
        cameByKey.current = false;
      },
      onFocus: ({ target }: FocusEvent) => {
        const row = rowOf(target);
        if (!row) return;
        if (target.matches(':focus-visible')) cameByKey.current = true;
        setFocusedKey(row.key);
      },
      onBlur: ({ currentTarget, relatedTarget }: FocusEvent) => {
        if (!currentTarget.contains(relatedTarget)) setFocusedKey(null);
      },
      onClick: ({ target }: MouseEvent) => {
        const row = isOnButton(target) ? undefined : rowOf(target);
        if (row) press(row);
      },
      onKeyDown: (event: KeyboardEvent) => {
        const row = isOnButton(event.target) ? undefined : rowOf(event.target);
        if (!row || event.ctrlKey || event.metaKey || event.altKey) return;
        // Whoever walks through the tree by key does not mean the files beside it.
        if (cameByKey.current && FILE_KEYS.includes(event.key)) return event.stopPropagation();
        const presses = event.key === 'Enter' || event.key === ' ';
        const command = cameByKey.current ? commandOf(event.key, row, rows) : undefined;
        if (!presses && !command) return;
        event.preventDefault();
        event.stopPropagation();
        if (command) run(command);
        else press(row);
      },
      onContextMenu: (event: MouseEvent) => {
        const row = rowOf(event.target);
        setMenuKey(row?.key ?? null);
        if (!row || row.kind === 'unavailable') event.preventDefault();
        else if (isFolderRow(row) && row.path !== selectedPath) onSelectFolder(row.path);
      },
    },
  };
}

/** Buttons in a row have their own clicks and keys. */
function isOnButton(target: EventTarget): boolean {
  return target instanceof Element && target.closest('button') !== null;
}
