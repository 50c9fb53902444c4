import { Activity, Funnel, House, Settings, Wrench, X } from 'lucide-react';
import { type ReactElement, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { SortField } from '../../lib/view/grid-view-state';
import { useRunningCount } from '../../processing/tasks/use-tasks';
import { useRoomForWindowButtons } from '../shell/TitleBar';
import { WindowControls } from '../shell/WindowControls';
import { Button } from '../ui/button';
import { cn } from '../ui/cn';
import { setFilter, setSortDirection, setSortField } from '../workspace/grid/list-controls';
import type { OpenFolder } from '../workspace/library/open-folder';
import { activeFilterChips, useFilterFacets } from '../workspace/lists/filter';
import { OFFERED_SORT_FIELDS, useSortOptionLabels } from '../workspace/lists/sort';
import { useScreen } from '../workspace/state/screen-state';
import { clearSelection } from '../workspace/state/selection';
import { FilterChip, FilterPopover } from '../workspace/toolbar/FilterPopover';
import { goHome, showOverlay, usePhone } from './phone-state';
import { TouchIconButton } from './sheets/Sheet';

/** In a narrow desktop window it is the title bar too. */
export function MobileHeader({ folder }: { folder: OpenFolder }): ReactElement {
  const { t } = useTranslation('workspace');
  const selectedCount = useScreen('selection').size;
  const isHome = folder.path === null;
  return (
    <header
      className={cn(
        'app-drag flex h-13 flex-none items-center border-b bg-toolbar',
        useRoomForWindowButtons() ? 'ps-20' : 'ps-1',
      )}
    >
      {isHome ? (
        <img src="/icons/icon-192.png" alt="CVO" className="mx-2 size-7 rounded-md" />
      ) : (
        <TouchIconButton className="app-no-drag" icon={House} label={t('mobile.goHome')} onClick={goHome} />
      )}
      <h1 className="min-w-0 flex-1 truncate text-lg font-semibold">{isHome ? 'Corvalo' : 'CVO'}</h1>
      <div className="app-no-drag flex items-center gap-1 pe-1">
        {selectedCount > 0 && (
          <Button
            variant="primary"
            size="sm"
            className="rounded-full tabular-nums"
            aria-label={t('mobile.clearSelection')}
            aria-description={String(selectedCount)}
            onClick={clearSelection}
          >
            <span className="drawn-text" data-text={selectedCount} />
            <X aria-hidden />
          </Button>
        )}
        {!isHome && <ProcessingButton />}
        {selectedCount > 0 && (
          <Button variant="ghost" className="px-2" onClick={() => showOverlay('tools')}>
            <Wrench aria-hidden />
            {t('mobile.tools')}
          </Button>
        )}
        {!isHome && selectedCount === 0 && <MobileFilterPopover folder={folder} />}
        <TouchIconButton
          icon={Settings}
          label={t('toolbar.settings')}
          onClick={() => showOverlay('settings')}
        />
      </div>
      <WindowControls />
    </header>
  );
}

function ProcessingButton(): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <Button
      variant="ghost"
      aria-label={t('toolbar.processing')}
      className={cn(
        'px-2.5 transition duration-300',
        usePhone('pulse') && 'scale-110 shadow-[0_0_12px_#3b82f699]',
      )}
      onClick={() => showOverlay('processing')}
    >
      <Activity data-fly-target aria-hidden />
      <Count value={useRunningCount()} />
    </Button>
  );
}

function Count({ value }: { value: number }): ReactElement | null {
  if (value === 0) return null;
  return (
    <span
      className="drawn-text min-w-4.5 rounded-full bg-primary px-1 text-xs/4.5 text-primary-foreground"
      data-text={value}
    />
  );
}

const NO_VALUES: ReadonlySet<string> = new Set();

function MobileFilterPopover({ folder }: { folder: OpenFolder }): ReactElement {
  const { t } = useTranslation('workspace');
  const filter = useScreen('filter');
  const facets = useFilterFacets(folder.contents?.files);
  // Frame rates and bit rates get no chips here.
  const offered = useMemo(
    () => facets && { ...facets, videoFps: NO_VALUES, videoBitrate: NO_VALUES },
    [facets],
  );
  return (
    <FilterPopover
      filter={filter}
      onFilterChange={setFilter}
      availableFilters={offered}
      header={<SortChips />}
      trigger={
        <Button variant="ghost" className="px-2" aria-label={t('mobile.filter')}>
          <Funnel aria-hidden />
          {t('mobile.filter')}
          <Count value={activeFilterChips(filter).length} />
        </Button>
      }
    />
  );
}

function SortChips(): ReactElement {
  const { t } = useTranslation('workspace');
  const labels = useSortOptionLabels();
  const current = useScreen('sortField');
  const isAscending = useScreen('sortDirection') === 'asc';
  const choose = (field: SortField) => {
    if (field === 'random') setSortField(field);
    else if (field !== current) setSortField(field, 'asc');
    else setSortDirection(isAscending ? 'desc' : 'asc');
  };
  return (
    <>
      <h2 className="font-semibold">{t('mobile.sort')}</h2>
      <div className="flex flex-wrap gap-1">
        {OFFERED_SORT_FIELDS.map((field) => (
          <FilterChip
            key={field}
            label={field === current ? `${labels[field]} ${isAscending ? '↑' : '↓'}` : labels[field]}
            active={field === current}
            onClick={() => choose(field)}
          />
        ))}
      </div>
      <h2 className="border-t pt-3 font-semibold">{t('mobile.filter')}</h2>
    </>
  );
}
