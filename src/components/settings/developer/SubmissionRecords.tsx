/*
 * Offers the deletion of submission batches that were left unfinished. A query supplies the
 * batches, each a pair of an id and its files; with none there is nothing to see, otherwise a
 * button opens a dialog where batches are ticked. Deleting sends the ids of the ticked batches and
 * then invalidates the query, so the list shrinks through a new fetch and not by a local edit.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Trash2 } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isTrackedAgency } from '../../../../common/agencies/agencies';
import { groupBy } from '../../../../common/group-by';
import { AGENCY_LABEL_KEYS } from '../../../lib/agencies/agency-names';
import { describeServerError } from '../../../lib/client/api';
import {
  deleteSubmissionRecords,
  type LeftBatch,
  submissionRecordsQuery,
} from '../../../lib/jobs/submission-records';
import { formatHistoryTime } from '../../operate/history/history-runs';
import { Button } from '../../ui/button';
import { Checkbox } from '../../ui/choices';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { Notice, ScrollArea } from '../../ui/display';
import { toggleInSet } from '../../workspace/lists/filter';

/** Nobody sees the button but who brings a library in which an earlier version left batches unfinished. */
export function SubmissionRecords(): ReactElement | null {
  const { t } = useTranslation('operate');
  // The empty default covers loading and a failed fetch as well, so the button does not flash up
  // before there is something to list.
  const { data: batches = [] } = useQuery(submissionRecordsQuery);
  const [isOpen, setOpen] = useState(false);
  // Placed after the hooks, which must run on every render. It also takes an open dialog away once
  // the last batch is deleted.
  if (batches.length === 0) return null;
  return (
    <>
      <Button className="mt-2 w-full" onClick={() => setOpen(true)}>
        {t('agency.submissionRecords')}
      </Button>
      {isOpen && <SubmissionRecordsDialog batches={batches} onClose={() => setOpen(false)} />}
    </>
  );
}

interface DialogProps {
  batches: readonly LeftBatch[];
  onClose: () => void;
}

/**
 * Relies on at least one batch, which its parent ensures. With an empty list, zero chosen of zero
 * would show the select-all box as ticked.
 */
function SubmissionRecordsDialog({ batches, onClose }: DialogProps): ReactElement {
  const { t } = useTranslation();
  const queryClient = useQueryClient();
  // May still hold ids of batches that are already deleted, because nothing clears it after a
  // deletion.
  const [chosenIds, setChosenIds] = useState<ReadonlySet<string>>(new Set());
  // Filtering the current batches drops such stale ids, so they are neither counted nor sent
  // again.
  const chosen = batches.filter(([id]) => chosenIds.has(id));
  // Counts files: a chosen batch of three and one of a single file give 4 on the delete button. At
  // 0 the button is not shown.
  const count = chosen.flatMap(([, files]) => files).length;
  const deletion = useMutation({
    mutationFn: () => deleteSubmissionRecords(chosen.map(([id]) => id)),
    // Returning the promise keeps the mutation pending until the active query has been fetched
    // again, so the button stays busy as long as the old list is shown.
    onSuccess: () => queryClient.invalidateQueries({ queryKey: submissionRecordsQuery.queryKey }),
  });

  return (
    <Dialog open onClose={onClose} title={t('operate:agency.submissionRecords')} width={560}>
      <DialogBody className="flex flex-col gap-3">
        {deletion.error && <Notice tone="danger">{describeServerError(deletion.error, t)}</Notice>}
        <Checkbox
          checked={chosen.length === batches.length}
          onCheckedChange={(all) => setChosenIds(new Set(all ? batches.map(([id]) => id) : []))}
        >
          {t('common:button.selectAll')}
        </Checkbox>
        <ScrollArea className="max-h-[40vh] rounded-lg border bg-card px-3 py-1">
          {batches.map((batch) => (
            <BatchRow
              key={batch[0]}
              batch={batch}
              checked={chosenIds.has(batch[0])}
              onToggle={() => setChosenIds(toggleInSet(chosenIds, batch[0]))}
            />
          ))}
        </ScrollArea>
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose}>{t('common:button.close')}</Button>
        {count > 0 && (
          <Button variant="destructive" busy={deletion.isPending} onClick={() => deletion.mutate()}>
            {!deletion.isPending && <Trash2 />}
            {t('settings:dbCleanup.delete', { count })}
          </Button>
        )}
      </DialogFooter>
    </Dialog>
  );
}

interface BatchRowProps {
  batch: LeftBatch;
  checked: boolean;
  onToggle: () => void;
}

/**
 * Names each distinct folder of the batch once, however many files lie in it, with one line of
 * facts below.
 */
function BatchRow({ batch: [, files], checked, onToggle }: BatchRowProps): ReactElement {
  const { t } = useTranslation('operate');
  // Needs a batch with at least one file. The first file speaks for all: its platform and time are
  // shown for the whole batch.
  const { platform, created_at: time } = files[0]!;
  // Three files, two of them uploaded, end in parts such as "3 files", "sftp_uploaded: 2" and
  // "failed: 1". An agency that is not tracked has no label here and appears under its raw
  // platform name.
  const facts = [
    isTrackedAgency(platform) ? t(AGENCY_LABEL_KEYS[platform]) : platform,
    formatHistoryTime(time),
    t('status.fileCount', { count: files.length }),
    ...groupBy(files, ({ status }) => status).map(([status, { length }]) => `${status}: ${length}`),
  ];
  return (
    <Checkbox checked={checked} onCheckedChange={onToggle} className="flex py-1">
      {groupBy(files, ({ folder }) => folder).map(([folder]) => (
        <code key={folder} className="block text-sm wrap-anywhere">
          {folder}
        </code>
      ))}
      <span className="text-sm text-muted-foreground">{facts.join(' · ')}</span>
    </Checkbox>
  );
}
