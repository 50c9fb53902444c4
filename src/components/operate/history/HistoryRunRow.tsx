import { useQuery } from '@tanstack/react-query';
import { X } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { pathBeforeDeletion } from '../../../../common/paths';
import type { ReportMediaType } from '../../../../common/reports/report';
import { shutterQuotaQuery } from '../../../lib/agencies/shutter-quota';
import { fileNameOf } from '../../../lib/files/paths';
import { hasTextSelection } from '../../../lib/shell/text-selection';
import { folderPartOf } from '../../../processing/tasks/task';
import { Button, IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Badge } from '../../ui/display';
import { WithIcons } from '../WithIcons';
import { HistoryLog } from './HistoryLog';
import {
  formatHistoryDuration,
  formatHistoryTime,
  groupFilesByReason,
  type HistoryViewRun,
  historyErrorText,
  nextCapacityText,
} from './history-runs';

export interface HistoryRunActions {
  onNavigateToFolder?: (folder: string) => void;
  onNavigateToFile?: (folder: string, fileName: string) => void;
  onResubmit?: (agency: TrackedAgency, files: string[], historyIds: string[]) => void;
}

interface RunProps extends HistoryRunActions {
  run: HistoryViewRun;
  agency: TrackedAgency;
  /** Kept by the list: a card that is scrolled away forgets. */
  isUnfolded: (part: CardPart) => boolean;
  onFold: (part: CardPart) => void;
}

export type CardPart = 'files' | 'log';

const FAILED_FILES_COLLAPSE_AT = 3;

export function HistoryRunRow({ onRemove, ...props }: RunProps & { onRemove: () => void }): ReactElement {
  const { t } = useTranslation('submission');
  const { run, isUnfolded, onFold, onNavigateToFolder } = props;
  const { folderPath, extraFolders = 0, onlyUploaded, failed, skipped } = run;
  const submitted = run.submitted - onlyUploaded;
  return (
    <article
      className={cn('flex flex-col gap-1 rounded-md border border-l-3 px-2.5 py-1.5 text-xs', edgeOf(run))}
    >
      <div className="flex items-center gap-1.5">
        <button
          type="button"
          title={folderPath}
          className="min-w-0 truncate text-start text-sm enabled:hover:underline"
          disabled={!onNavigateToFolder}
          onClick={() => onNavigateToFolder?.(folderPath)}
        >
          {folderPath}
        </button>
        {extraFolders > 0 && (
          <span className="flex-none text-muted-foreground">
            {t('history.moreFolders', { count: extraFolders })}
          </span>
        )}
        <IconButton label="Remove" size="sm" className="ms-auto -me-1.5 flex-none" onClick={onRemove}>
          <X />
        </IconButton>
      </div>
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1 text-muted-foreground">
        <Badge>{formatHistoryTime(run.datetime)}</Badge>
        <span>{`${run.batchType}(${run.batchCount})`.replace(/\bnone\b/, 'commercial')}</span>
        {submitted > 0 && <b className="text-success">{t('history.submitted', { count: submitted })}</b>}
        {onlyUploaded > 0 && (
          <b className="text-warning">{t('history.submitted', { count: onlyUploaded })}</b>
        )}
        {failed > 0 && <b className="text-destructive">{t('history.failed', { count: failed })}</b>}
        {skipped > 0 && (
          <b className="text-warning">
            <WithIcons text={t('history.held', { count: skipped })} />
          </b>
        )}
        <span className="ms-auto">{formatHistoryDuration(run.durationSec)}</span>
      </div>
      <RunStatusLine {...props} />
      <FailedFilesList {...props} />
      {run.log && (
        <HistoryLog rowId={run.log.rowId} isOpen={isUnfolded('log')} onToggle={() => onFold('log')} />
      )}
    </article>
  );
}

function edgeOf({ limitHit, submitted, onlyUploaded, failed, error }: HistoryViewRun): string {
  if (limitHit) return 'border-l-blue-500';
  if (submitted === 0 && (failed > 0 || error)) return 'border-l-destructive';
  return failed + onlyUploaded > 0 ? 'border-l-warning' : 'border-l-success';
}

function RunStatusLine({ run, agency, onResubmit }: RunProps): ReactElement {
  const { t } = useTranslation('submission');
  const { failed, failedFiles = [], deferredFiles = [], limitMediaType, memberIds } = run;
  const error = historyErrorText(run, agency, t);
  return (
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1 empty:hidden">
      {run.limitHit && <Badge tone="info">{t('history.limitReached')}</Badge>}
      {limitMediaType && agency === 'shutterstock' && <NextCapacity mediaType={limitMediaType} />}
      {run.onlyUploaded > 0 && (
        <span className="rounded-sm bg-warning/10 px-1.5 py-0.5 text-warning">
          {t('failureReason.not-submitted')}
        </span>
      )}
      {error && (
        <span className="rounded-sm bg-destructive/10 px-1.5 py-0.5 text-destructive wrap-anywhere select-text">
          {error}
        </span>
      )}
      {onResubmit && (failed > 0 || deferredFiles.length > 0) && (
        <Button
          size="sm"
          className="text-xs"
          onClick={() => onResubmit(agency, [...failedFiles, ...deferredFiles], memberIds)}
        >
          {t('history.resubmit')}
        </Button>
      )}
    </div>
  );
}

function NextCapacity({ mediaType }: { mediaType: ReportMediaType }): ReactElement | null {
  const { t } = useTranslation('submission');
  const when = nextCapacityText(useQuery(shutterQuotaQuery(mediaType)).data);
  return when ? <span className="text-muted-foreground">{t('history.nextCapacity', { when })}</span> : null;
}

function FailedFilesList(props: RunProps): ReactElement | null {
  const { run, agency, isUnfolded, onFold, onNavigateToFile } = props;
  const { t } = useTranslation('submission');
  const isExpanded = isUnfolded('files');
  const count = run.failedFiles?.length ?? 0;
  if (count === 0) return null;
  const canFold = count > FAILED_FILES_COLLAPSE_AT;
  const isFolded = canFold && !isExpanded;
  // Where the run knew no path, it stored the bare name.
  const open = (file: string) => {
    const folder = folderPartOf(file) ? file.slice(0, folderPartOf(file).length) : run.folderPath;
    if (!hasTextSelection()) onNavigateToFile?.(folder, fileNameOf(file));
  };
  return (
    <div className="flex flex-col gap-1 select-text">
      {groupFilesByReason(run, agency, t).map(([reason, files]) => (
        <div key={reason} className="flex flex-col items-start empty:hidden">
          {!isFolded &&
            files.map((file) => (
              <button
                key={file}
                type="button"
                title={[pathBeforeDeletion(file), reason].filter(Boolean).join('\n')}
                className="max-w-full truncate text-destructive select-text enabled:hover:underline"
                disabled={!onNavigateToFile}
                onClick={() => open(pathBeforeDeletion(file))}
              >
                ✗ {fileNameOf(file)}
              </button>
            ))}
          {reason && (
            <p className={cn('text-muted-foreground wrap-anywhere', !isFolded && 'ps-3')}>
              {isFolded ? `${t('history.reasonFileCount', { count: files.length })} — ${reason}` : reason}
            </p>
          )}
        </div>
      ))}
      {canFold && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="self-start text-muted-foreground hover:text-foreground"
          onClick={() => onFold('files')}
        >
          {isExpanded ? t('history.hideFailedFiles') : t('history.showFailedFiles', { count })}
        </button>
      )}
    </div>
  );
}
