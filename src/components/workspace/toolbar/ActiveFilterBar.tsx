import { X } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button';
import { oneClick } from '../../ui/dialog';
import { activeFilterChips, filterChipLabel, type GridFilter, removeFilterChip } from '../lists/filter';
import { NO_FILTER } from '../state/view-state';

interface ActiveFilterBarProps {
  filter: GridFilter;
  onFilterChange: (filter: GridFilter) => void;
  shownCount: number;
  totalCount: number;
}

/** Says that files are hidden, and why. Absent while none are. */
export function ActiveFilterBar(props: ActiveFilterBarProps): ReactElement | null {
  const { filter, onFilterChange, shownCount, totalCount } = props;
  const { t } = useTranslation();
  const chips = activeFilterChips(filter);
  if (chips.length === 0) return null;

  return (
    <div className="flex h-8 flex-none items-center gap-2 border-b border-destructive/35 bg-destructive/12 px-2 text-sm">
      <span className="flex-none font-medium">{t('workspace:grid.activeFilter.label')}</span>
      <div className="flex min-w-0 flex-1 gap-1 overflow-x-auto [scrollbar-width:none]">
        {chips.map((chip) => {
          const label = filterChipLabel(chip, t);
          return (
            <button
              key={`${chip.dimension}:${chip.value}`}
              type="button"
              title={label}
              className="inline-flex h-6 flex-none items-center gap-1 rounded-full bg-primary ps-2 pe-1 text-primary-foreground hover:bg-primary/85"
              onClick={oneClick(() => onFilterChange(removeFilterChip(filter, chip)))}
            >
              {label}
              <X className="size-3" aria-hidden />
            </button>
          );
        })}
      </div>
      <span className="flex-none tabular-nums">
        {t('workspace:grid.activeFilter.shownOfTotal', { shown: shownCount, total: totalCount })}
      </span>
      <Button size="sm" variant="ghost" onClick={oneClick(() => onFilterChange(NO_FILTER))}>
        {t('workspace:grid.activeFilter.clearAll')}
      </Button>
    </div>
  );
}
