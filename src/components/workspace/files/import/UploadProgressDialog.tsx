/*
 * Shows how an upload stands, file by file, and what became of it. The caller owns the entries and
 * passes a new list as they change; title, bar, row order and button are all derived from that
 * list on each render. While an entry is still uploading, the dialog cannot be dismissed and the
 * rows keep their order. Once none is, the failures move to the top, the button is enabled and it
 * takes the focus.
 */
import { CircleAlert, CircleCheck, CircleMinus, Upload } from 'lucide-react';
import { type ReactElement, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { UploadProgressEntry } from '../../../../lib/files/upload';
import type { Translate } from '../../../../lib/text/i18n';
import { Button } from '../../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { Progress, ScrollArea } from '../../../ui/display';
import { Spinner } from '../../../ui/spinner';

export interface UploadProgressDialogProps {
  /** Null while there is no upload to show. */
  files: readonly UploadProgressEntry[] | null;
  onClose: () => void;
}

/** Stays until every file has arrived or failed: an upload that runs unseen would end with the page. */
export function UploadProgressDialog({ files, onClose }: UploadProgressDialogProps): ReactElement {
  const { t } = useTranslation(['workspace', 'common']);
  const entries = files ?? [];
  // Also true for null or an empty list, since `every` holds when there is nothing to check.
  const finished = entries.every(isFinished);
  const title = uploadTitle(entries, t);
  const close = useRef<HTMLButtonElement>(null);
  // It was disabled when the dialog opened, so Enter would do nothing.
  useEffect(() => {
    if (finished) close.current?.focus();
  }, [finished]);
  return (
    <Dialog
      open={files !== null}
      onClose={onClose}
      title={
        <span className="flex items-center gap-2 tabular-nums">
          <Upload className="size-4 flex-none" aria-hidden />
          {title}
        </span>
      }
      dismissible={finished}
      closeButton={false}
    >
      <DialogBody className="flex flex-col gap-3">
        <Progress value={overallProgress(entries)} label={title} />
        <ScrollArea tabIndex={0} className="-mx-1.5 max-h-72 rounded-md px-1.5">
          <ul>
            {(finished ? worstFirst(entries) : entries).map((entry, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: files of one name may come from several folders
              <EntryRow key={at} entry={entry} />
            ))}
          </ul>
        </ScrollArea>
        {entries.some(({ name }) => /\.(hei[cf]|eps|ai|svg)$/i.test(name)) && (
          <p className="text-sm text-muted-foreground">{t('workspace:grid.emptyFolderHeic')}</p>
        )}
      </DialogBody>
      <DialogFooter>
        <Button ref={close} variant="primary" disabled={!finished} onClick={onClose}>
          {finished ? t('common:button.close') : t('common:status.loading')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}

/**
 * Lower numbers come first. 'uploading' never counts in practice, because the list is sorted after
 * the last file has finished, but the lookup by status needs a value for it.
 */
const ORDER_OF_RESULTS = { error: 0, skipped: 1, done: 2, uploading: 2 };

/** What went wrong must not have to be looked for at the end of a long list. */
function worstFirst(entries: readonly UploadProgressEntry[]): UploadProgressEntry[] {
  // `toSorted` returns a copy, so the caller's list stays as it is, and it is stable: files with
  // the same result keep the order in which they were picked.
  return entries.toSorted((a, b) => ORDER_OF_RESULTS[a.status] - ORDER_OF_RESULTS[b.status]);
}

function isFinished({ status }: UploadProgressEntry): boolean {
  // Failed and skipped files count as finished too; otherwise one error would keep the dialog
  // locked.
  return status !== 'uploading';
}

function overallProgress(entries: readonly UploadProgressEntry[]): number {
  // Files weigh the same whatever their size. With one failed file and one at 0.5 the sum is 1.5,
  // and 1.5 / 2 gives 0.75. A failed file counts as 1, so that the bar still reaches its end.
  const done = entries.reduce((sum, entry) => sum + (isFinished(entry) ? 1 : entry.progress), 0);
  return entries.length === 0 ? 0 : done / entries.length;
}

function uploadTitle(entries: readonly UploadProgressEntry[], t: Translate): string {
  const countOf = (wanted: UploadProgressEntry['status']) =>
    entries.filter(({ status }) => status === wanted).length;
  const total = entries.length;
  // Counts what is no longer under way, failures included: of 5 files with 2 uploading, 3 are
  // done.
  const done = total - countOf('uploading');
  if (done < total) {
    const percent = Math.round(overallProgress(entries) * 100);
    return t('workspace:upload.uploading', { done, total, percent });
  }
  // Errors take precedence: with 2 errors and 3 skipped files the title speaks of the 2 errors
  // alone.
  if (countOf('error') > 0) return t('workspace:upload.doneErrors', { count: countOf('error') });
  if (countOf('skipped') > 0) return t('workspace:upload.doneSkipped', { count: countOf('skipped') });
  return t('workspace:upload.done');
}

function EntryRow({ entry: { name, status, error } }: { entry: UploadProgressEntry }): ReactElement {
  return (
    <li className="flex items-start gap-2 py-1 text-sm">
      <span className="flex h-4 flex-none items-center">{STATUS_MARKS[status]}</span>
      <span className="min-w-0 flex-1">
        <span className="block truncate" title={name}>
          {name}
        </span>
        {error && <span className="select-text break-words text-destructive">{error}</span>}
      </span>
    </li>
  );
}

const STATUS_MARKS: Readonly<Record<UploadProgressEntry['status'], ReactElement>> = {
  uploading: <Spinner />,
  done: <CircleCheck size={14} className="text-success" aria-hidden />,
  skipped: <CircleMinus size={14} className="text-warning" aria-hidden />,
  error: <CircleAlert size={14} className="text-destructive" aria-hidden />,
};
