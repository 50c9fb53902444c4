import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { RunTone } from '../../../processing/runs/run-end';
import { cn } from '../../ui/cn';

/** The theme gives each its light and its dark shade. */
export const STATUS_TONE_CLASSES: Record<RunTone, string> = {
  success: 'text-success',
  warning: 'text-warning',
  error: 'text-destructive',
};

interface UploadStatusLineProps {
  running: boolean;
  progress: string | null;
  /** The action needs a selection, and there is none. */
  nothingSelected: boolean;
  notUploaded: {
    /** How many files `onSelect` would select. */
    count: number;
    selectedCount: number;
    onSelect?: () => void;
    primaryDisabled: boolean;
    nothingToUpload: boolean;
    spansFolders: boolean;
  };
  /** For fingers. */
  touch?: boolean;
}

/** What a card does, or what it waits for. */
export function UploadStatusLine({
  running,
  progress,
  nothingSelected,
  notUploaded,
  touch,
}: UploadStatusLineProps): ReactElement {
  const { t } = useTranslation('operate');
  const { count, selectedCount, onSelect, primaryDisabled } = notUploaded;
  const line = (text: string, color = 'text-muted-foreground') => (
    <div className={cn('line-clamp-2 text-sm', color)} title={text}>
      {text}
    </div>
  );

  if (running) return line(progress ?? t('ai.running'), 'text-link');
  if (notUploaded.spansFolders) return line(t('untracked.oneFolderOnly'));
  if (onSelect && nothingSelected && count > 0) {
    return (
      <button
        type="button"
        className={cn(
          'max-w-full self-start truncate text-sm text-link hover:underline',
          touch && 'min-h-8 min-w-11',
        )}
        onClick={onSelect}
      >
        {t('untracked.selectFiles', { count })}
      </button>
    );
  }
  if (notUploaded.nothingToUpload) return line(t('untracked.nothingToUpload'));
  if (nothingSelected) return line(t('ftpDestinations.card.needsSelection'));
  if (selectedCount > 0 && (onSelect || primaryDisabled))
    return line(t('untracked.selectedFiles', { count: selectedCount }));
  return line(t(primaryDisabled ? 'untracked.nothingToUpload' : 'common:status.ready'));
}
