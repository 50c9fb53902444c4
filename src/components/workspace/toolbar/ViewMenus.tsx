/*
 * Two toolbar dropdowns that keep no state of their own: they show the current choice from their
 * props and report a new one through callbacks. The sort menu folds field and direction into one
 * list, so an entry either picks another field or acts on the one in force. The view menu draws
 * both its trigger and its entries from one table of modes, and renders nothing when its owner
 * passes no change callback.
 */
import { ArrowDown, ArrowDownUp, ArrowUp, LayoutGrid, Table2 } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { GridViewState, SortField } from '../../../lib/view/grid-view-state';
import { IconButton } from '../../ui/button';
import { DropdownMenu, MenuItem, MenuRadioGroup, MenuRadioItem } from '../../ui/menu';
import { OFFERED_SORT_FIELDS, type SortDirection, useSortOptionLabels } from '../lists/sort';

export interface SortMenuProps {
  sortField: SortField;
  sortDirection: SortDirection;
  /** Also when the random order is chosen again, which shuffles anew. */
  onSortFieldChange: (field: SortField) => void;
  onSortDirectionChange: (direction: SortDirection) => void;
}

export function SortMenu(props: SortMenuProps): ReactElement {
  const { sortField, sortDirection, onSortFieldChange, onSortDirectionChange } = props;
  const { t } = useTranslation('workspace');
  const labels = useSortOptionLabels();
  // Capitalised because JSX takes a lower-case tag for a plain HTML element.
  const Arrow = sortDirection === 'asc' ? ArrowUp : ArrowDown;

  // With `asc` in force, choosing the current field again reports `desc` and leaves the field
  // callback alone. `random` goes to the field callback even when it is current, so its direction
  // is not flipped here.
  const choose = (field: SortField) => {
    if (field !== sortField || field === 'random') onSortFieldChange(field);
    else onSortDirectionChange(sortDirection === 'asc' ? 'desc' : 'asc');
  };
  return (
    <DropdownMenu
      align="end"
      trigger={
        <IconButton label={t('sort.current', { order: labels[sortField] })}>
          <ArrowDownUp />
        </IconButton>
      }
    >
      {OFFERED_SORT_FIELDS.map((field) => (
        <MenuItem
          key={field}
          icon={field === sortField ? <Arrow aria-label={sortDirection} /> : <span className="w-3.5" />}
          onSelect={() => choose(field)}
        >
          {labels[field]}
        </MenuItem>
      ))}
    </DropdownMenu>
  );
}

export type ViewMode = GridViewState['viewMode'];

export interface ViewModeMenuProps {
  viewMode: ViewMode;
  /** Files that show in one way only have no choice. */
  onViewModeChange?: (mode: ViewMode) => void;
}

/**
 * The order here is the order in the menu, and the first entry doubles as the fallback for the
 * trigger. `as const` keeps the label keys literal, while `satisfies` checks the modes without
 * widening them.
 */
const VIEW_MODES = [
  { mode: 'tiles', labelKey: 'grid.view.tiles', Icon: LayoutGrid },
  { mode: 'table', labelKey: 'grid.view.table', Icon: Table2 },
] as const satisfies { mode: ViewMode; labelKey: string; Icon: typeof Table2 }[];

export function ViewModeMenu({ viewMode, onViewModeChange }: ViewModeMenuProps): ReactElement | null {
  const { t } = useTranslation('workspace');
  // Must stay below the hook, so that the same hooks run whether or not a callback is given.
  if (!onViewModeChange) return null;
  // A mode that is not in the table gets the label and icon of the tiles, while the radio group
  // below still receives the raw value.
  const { labelKey, Icon } = VIEW_MODES.find(({ mode }) => mode === viewMode) ?? VIEW_MODES[0];
  return (
    <DropdownMenu
      align="end"
      trigger={
        <IconButton label={t(labelKey)}>
          <Icon />
        </IconButton>
      }
    >
      <MenuRadioGroup value={viewMode} onValueChange={(mode) => onViewModeChange(mode as ViewMode)}>
        {VIEW_MODES.map((option) => (
          <MenuRadioItem key={option.mode} value={option.mode}>
            {t(option.labelKey)}
          </MenuRadioItem>
        ))}
      </MenuRadioGroup>
    </DropdownMenu>
  );
}
