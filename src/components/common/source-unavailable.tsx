import { TriangleAlert } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile, SourceState } from '../../../common/library/records';
import {
  countUnavailableFiles,
  SourceUnavailableError,
  sourceUnavailableMessageKey,
  type UnavailableSourceState,
} from '../../lib/files/sources';
import { Button } from '../ui/button';
import { cn } from '../ui/cn';
import { Notice } from '../ui/display';

/* How the screens say that a drive is unplugged, or that a folder may not be read. */

interface SourceUnavailableNoticeProps {
  /** Any other error is left to the screen. */
  error: unknown;
  onRetry: () => void;
}

/** Stands in the place of a folder's contents. */
export function SourceUnavailableNotice({
  error,
  onRetry,
}: SourceUnavailableNoticeProps): ReactElement | null {
  const { t } = useTranslation();
  if (!(error instanceof SourceUnavailableError)) return null;
  return (
    <div role="alert">
      <Notice tone="danger" className="select-text">
        <p className="font-medium">{t(sourceUnavailableMessageKey(error.state))}</p>
        <p className="mt-1 break-all font-mono">
          {t('workspace:sourceUnavailable.folder', { root: error.root })}
        </p>
        <p className="mt-1">{t('workspace:sourceUnavailable.renamedHint')}</p>
        <p className="mt-1">{t('workspace:sourceUnavailable.removeHint')}</p>
        <Button size="sm" className="mt-2" onClick={onRetry}>
          {t('common:button.retry')}
        </Button>
      </Notice>
    </div>
  );
}

/** Stands above search results of which some cannot be reached. */
export function SourceUnavailableResultsBanner({
  files,
  onRetry,
}: {
  files: readonly Pick<EnrichedFile, 'path' | 'sourceUnavailable'>[];
  onRetry: () => void;
}): ReactElement | null {
  const { t } = useTranslation();
  const count = countUnavailableFiles(files);
  if (count === 0) return null;
  return (
    <div role="alert" className="flex items-center gap-2 bg-destructive/10 px-3 py-1 text-sm">
      <span className="min-w-0 flex-1">{t('workspace:sourceUnavailable.resultsBanner', { count })}</span>
      <Button size="sm" onClick={onRetry}>
        {t('common:button.retry')}
      </Button>
    </div>
  );
}

export function SourceUnavailableLine({
  state,
  className,
}: {
  state: UnavailableSourceState;
  className?: string;
}): ReactElement {
  const { t } = useTranslation();
  return (
    <div role="alert" className={cn('text-xs text-destructive', className)}>
      {t(sourceUnavailableMessageKey(state))}
    </div>
  );
}

/** Marks the row of a workspace. Nothing while it can be reached or nobody has looked. */
export function SourceUnavailableIcon({ availability }: { availability?: SourceState }): ReactElement | null {
  const { t } = useTranslation();
  if (!availability || availability === 'ok') return null;
  const text = t(sourceUnavailableMessageKey(availability));
  return (
    <span role="img" aria-label={text} title={text} className="flex-none text-warning">
      <TriangleAlert size={14} aria-hidden />
    </span>
  );
}
