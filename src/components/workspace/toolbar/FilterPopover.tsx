import { Funnel } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, TRACKED_AGENCIES } from '../../../../common/agencies/agencies';
import { agencyWord } from '../../../lib/agencies/agency-names';
import {
  STATUS_FACET_NAMES,
  STATUS_FACETS,
  type StatusFacet,
  statusFacetCode,
  statusFacetLabel,
} from '../../../lib/agencies/statuses/status-facets';
import { Button, IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Popover } from '../../ui/popover';
import {
  activeFilterChips,
  type FilterDimension,
  type FilterFacets,
  filterChipLabel,
  type GridFilter,
  inDisplayOrder,
  isChosen,
  toggleChoice,
} from '../lists/filter';
import { NO_FILTER } from '../state/view-state';
import '../../statuses/statuses.css';

export interface FilterPopoverProps {
  filter: GridFilter;
  onFilterChange: (filter: GridFilter) => void;
  /** What the files have to choose from; without it everything can be chosen. */
  availableFilters?: FilterFacets;
  /** In place of the usual button. */
  trigger?: ReactElement;
  /** Stands above the filters. */
  header?: ReactElement;
}

export function FilterPopover({
  filter,
  onFilterChange,
  availableFilters,
  trigger,
  header,
}: FilterPopoverProps): ReactElement {
  const { t } = useTranslation(['workspace', 'common']);
  const count = activeFilterChips(filter).length;
  const sections: { dimension: FilterDimension; heading: string; values: readonly string[] }[] = [
    { dimension: 'mediaTypes', heading: t('grid.filter.mediaType'), values: ['photo', 'video', 'raw'] },
    { dimension: 'videoFps', heading: t('grid.filter.fps'), values: presentValues('videoFps') },
    { dimension: 'videoBitrate', heading: t('grid.filter.bitrate'), values: presentValues('videoBitrate') },
    { dimension: 'metadataStatus', heading: t('grid.filter.metadata'), values: ['ready', 'incomplete'] },
    {
      dimension: 'scheduledStatus',
      heading: t('grid.filter.schedule'),
      values: ['scheduled', 'unscheduled'],
    },
  ];

  function presentValues(dimension: FilterDimension): string[] {
    return availableFilters ? inDisplayOrder(dimension, availableFilters[dimension]) : [];
  }

  function chipOf(dimension: FilterDimension, value: string) {
    const active = isChosen(filter, { dimension, value });
    return {
      active,
      // What was chosen in another folder can always be taken back.
      disabled: !active && availableFilters?.[dimension].has(value) === false,
      onClick: () => onFilterChange(toggleChoice(filter, { dimension, value })),
    };
  }

  return (
    <Popover
      label={t('grid.filters')}
      className="w-80"
      trigger={
        trigger ?? (
          <IconButton label={t('grid.filters')} className="relative">
            <Funnel />
            {count > 0 && (
              <span
                data-count={count}
                className="absolute end-0 top-0 min-w-3.5 rounded-full bg-primary px-1 text-2xs text-primary-foreground before:content-[attr(data-count)]"
              />
            )}
          </IconButton>
        )
      }
    >
      <div className="flex flex-col gap-3">
        {header}
        {sections
          .filter(({ values }) => values.length > 0)
          .map(({ dimension, heading, values }) => (
            <fieldset key={dimension}>
              <legend className="mb-1 text-sm text-muted-foreground">{heading}</legend>
              <div className="flex flex-wrap gap-1">
                {values.map((value) => (
                  <FilterChip
                    key={value}
                    label={FIXED_LABELS.has(dimension) ? filterChipLabel({ dimension, value }, t) : value}
                    {...chipOf(dimension, value)}
                  />
                ))}
              </div>
            </fieldset>
          ))}
        {TRACKED_AGENCIES.map((agency) => (
          <fieldset key={agency}>
            <legend className="mb-1 text-sm text-muted-foreground">{agencyWord(agency, t)}</legend>
            <div className="grid grid-cols-7 gap-1">
              {STATUS_FACET_NAMES.map((facet) => {
                const code = statusFacetCode(agency, facet);
                return (
                  <FilterChip
                    key={code}
                    label={AGENCIES[agency].letter + STATUS_FACETS[facet].glyph}
                    title={statusFacetLabel(code, t)}
                    status={facet}
                    {...chipOf('microstockStatus', code)}
                  />
                );
              })}
            </div>
          </fieldset>
        ))}
      </div>
      <div className="mt-3 flex h-7 items-center justify-between border-t pt-3 text-muted-foreground">
        {t('grid.filter.active', { count })}
        {count > 0 && (
          <Button size="sm" onClick={() => onFilterChange(NO_FILTER)}>
            {t('common:button.clear')}
          </Button>
        )}
      </div>
    </Popover>
  );
}

/** Their values are words; those of the others are measures that read the same in every language. */
const FIXED_LABELS: ReadonlySet<FilterDimension> = new Set([
  'mediaTypes',
  'metadataStatus',
  'scheduledStatus',
]);

interface FilterChipProps {
  label: string;
  /** Says in words what the label only hints at. */
  title?: string;
  /** Gives the chip its colour. */
  status?: StatusFacet;
  active: boolean;
  disabled?: boolean;
  onClick: () => void;
}

export function FilterChip({
  label,
  title,
  status,
  active,
  disabled,
  onClick,
}: FilterChipProps): ReactElement {
  return (
    <button
      type="button"
      title={title}
      aria-label={title}
      aria-pressed={active}
      disabled={disabled}
      onClick={onClick}
      className={cn(
        'filter-chip h-6 rounded-full border text-sm whitespace-nowrap tabular-nums disabled:opacity-40',
        status ? `status-text status-${status}` : 'px-2.5',
        !active && 'bg-secondary enabled:hover:bg-accent',
        active &&
          (status
            ? 'border-transparent bg-[color-mix(in_oklab,var(--status)_78%,black)] text-white'
            : 'border-primary bg-primary text-primary-foreground'),
      )}
    >
      {/* A status is a picture of two signs, which say nothing when they are read out. */}
      {status ? <span data-signs={label} className="before:content-[attr(data-signs)]" /> : label}
    </button>
  );
}
