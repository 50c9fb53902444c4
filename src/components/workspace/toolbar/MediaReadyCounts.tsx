import { Camera, Clapperboard } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../../ui/cn';
import { Separator } from '../../ui/display';
import type { FileCounts } from '../lists/file-lists';
import { type FilterChoice, type GridFilter, isChosen, toggleChoice } from '../lists/filter';

export interface MediaReadyCountsProps extends FileCounts {
  filter: GridFilter;
  onFilterChange: (filter: GridFilter) => void;
  /** There is room to say what the numbers count. */
  hasWords: boolean;
}

/** How many of what the folder holds. A click shows only those. */
export function MediaReadyCounts(props: MediaReadyCountsProps): ReactElement {
  const { mediaCounts, readyCount, incompleteCount, filter, onFilterChange, hasWords } = props;
  const { photo, video, raw } = mediaCounts;
  const { t } = useTranslation('workspace');

  const chipOf = (dimension: FilterChoice['dimension'], value: string) => ({
    pressed: isChosen(filter, { dimension, value }),
    onClick: () => onFilterChange(toggleChoice(filter, { dimension, value })),
    hasWords,
  });
  const mediaChipOf = (value: string, count: number) => ({
    ...chipOf('mediaTypes', value),
    count,
    disabled: count === 0 && filter.mediaTypes.size === 0,
  });
  return (
    <div className="flex flex-none items-center gap-0.5">
      <CountChip
        {...mediaChipOf('photo', photo)}
        mark={<Camera size={14} className="text-muted-foreground" />}
        word={t('grid.counts.photo', { count: photo })}
        title={t('grid.counts.filterPhoto')}
      />
      <CountChip
        {...mediaChipOf('video', video)}
        mark={<Clapperboard size={14} className="text-muted-foreground" />}
        word={t('grid.counts.video', { count: video })}
        title={t('grid.counts.filterVideo')}
      />
      {(raw > 0 || filter.mediaTypes.has('raw')) && (
        <CountChip
          {...mediaChipOf('raw', raw)}
          mark={<span className="rounded-sm border px-0.5 text-2xs">RAW</span>}
          title={t('grid.counts.filterRaw')}
        />
      )}
      <Separator vertical className="mx-1" />
      <CountChip
        {...chipOf('metadataStatus', 'ready')}
        count={readyCount}
        mark={<span className="text-success">✓</span>}
        word={t('grid.filter.ready').toLowerCase()}
        title={t('grid.counts.filterReady')}
      />
      <CountChip
        {...chipOf('metadataStatus', 'incomplete')}
        count={incompleteCount}
        mark={<span className="font-semibold text-warning">!</span>}
        word={t('grid.filter.incomplete').toLowerCase()}
        title={t('grid.counts.filterIncomplete')}
      />
    </div>
  );
}

interface CountChipProps {
  mark: ReactNode;
  count: number;
  word?: string;
  hasWords: boolean;
  title: string;
  pressed: boolean;
  disabled?: boolean;
  onClick: () => void;
}

function CountChip(props: CountChipProps): ReactElement {
  const { mark, count, word, hasWords, title, pressed, disabled, onClick } = props;
  return (
    <button
      type="button"
      title={title}
      aria-pressed={pressed}
      disabled={disabled}
      onClick={onClick}
      className={cn(
        'inline-flex h-6 items-center gap-1 rounded-md px-1.5 text-sm tabular-nums disabled:opacity-45',
        pressed ? 'bg-selected' : 'enabled:hover:bg-hover',
      )}
    >
      <span aria-hidden>{mark}</span>
      {count}
      {hasWords && word && <span className="text-muted-foreground">{word}</span>}
    </button>
  );
}
