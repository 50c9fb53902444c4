import { CircleAlert, CircleCheck } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Spinner } from '../../../ui/spinner';
import type { ScanAllState } from './scan-all-stream';

/* What the dialog and the strip of a scan have in common. */

export function scanShare({ scanned, total }: ScanAllState): number {
  return total > 0 ? scanned / total : 0;
}

export function useScanHeadline({ done, failed, error }: ScanAllState): string {
  const { t } = useTranslation('workspace');
  if (failed) return error ?? t('folderTree.scanFailed');
  return t(done ? 'folderTree.scanComplete' : 'folderTree.scanning');
}

interface ScanProps {
  state: ScanAllState;
}

export function ScanIcon({ state: { done, failed } }: ScanProps): ReactElement {
  if (failed) return <CircleAlert size={16} aria-hidden className="flex-none text-destructive" />;
  if (done) return <CircleCheck size={16} aria-hidden className="flex-none text-success" />;
  return <Spinner />;
}

export function ScanCount({ state }: ScanProps): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <span className="flex justify-between gap-3 tabular-nums">
      <span>{`${state.scanned} / ${state.total} ${t('info.files')}`}</span>
      <span className="text-muted-foreground">{`${Math.round(scanShare(state) * 100)}%`}</span>
    </span>
  );
}

export function ScanDetails({ state }: ScanProps): ReactElement | null {
  const { t } = useTranslation('workspace');
  const { folderCount, skipped, unreadable } = state;
  if (folderCount + skipped + unreadable === 0) return null;
  return (
    <span className="flex flex-wrap gap-x-3 text-sm text-muted-foreground tabular-nums">
      {folderCount > 0 && <span>{t('folderTree.scanFolders', { count: folderCount })}</span>}
      {skipped > 0 && <span>{t('folderTree.scanSkipped', { count: skipped })}</span>}
      {unreadable > 0 && (
        <span className="text-warning">{t('folderTree.scanUnreadable', { count: unreadable })}</span>
      )}
    </span>
  );
}
