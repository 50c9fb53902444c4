/*
 * Shows a dialog that asks the server for orphaned records, lets the user tick what to delete, and
 * sends the deletion. The scan result and the selection are state of the dialog; Findings draws
 * both and hands back a whole new selection on a change. A finished deletion takes the chosen
 * entries out of the scan in memory instead of scanning again, and shows the counts the server
 * returned. Errors of both requests share one notice.
 */
import { useQueryClient } from '@tanstack/react-query';
import { Trash2 } from 'lucide-react';
import { type ReactElement, type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { OrphanPurgeResult, OrphanScanResult } from '../../../../common/library/operation-results';
import { describeServerError } from '../../../lib/client/api';
import { purgeOrphans, scanForOrphans } from '../../../lib/files/orphans';
import { submissionRecordsQuery } from '../../../lib/jobs/submission-records';
import { Button } from '../../ui/button';
import { Checkbox } from '../../ui/choices';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { Notice, ScrollArea } from '../../ui/display';
import { Spinner } from '../../ui/spinner';
import { DbCleanupSkippedNotice } from './DbCleanupSkippedNotice';
import {
  countSelected,
  NOTHING_SELECTED,
  type OrphanSelection,
  selectAllOrphans,
  toggleFolder,
  withoutSelected,
} from './orphan-selection';

/** Finds the records of files that are gone, and deletes those that the user chooses. Scans when it opens. */
export function DbCleanupDialog({ onClose }: { onClose: () => void }): ReactElement {
  const { t } = useTranslation();
  const queryClient = useQueryClient();
  const [scan, setScan] = useState<OrphanScanResult>();
  // The same constant is the start, the target of the clear button and the state after a deletion.
  const [selection, setSelection] = useState(NOTHING_SELECTED);
  const [isPurging, setPurging] = useState(false);
  const [purged, setPurged] = useState<OrphanPurgeResult>();
  const [error, setError] = useState<string>();

  useEffect(() => {
    // Closing the dialog aborts the request. A changed t does so too and starts a new scan, as the
    // effect depends on it.
    const leaving = new AbortController();
    // An aborted request is rejected like a failed one, so the signal is asked first, or leaving
    // would be reported as an error.
    scanForOrphans(leaving.signal).then(
      setScan,
      (reason) => !leaving.signal.aborted && setError(describeServerError(reason, t)),
    );
    return () => leaving.abort();
  }, [t]);

  // Takes the scan as an argument because the state may still be undefined, while the button that
  // calls this is drawn only once there is one.
  const purge = async (found: OrphanScanResult) => {
    setPurging(true);
    setError(undefined);
    try {
      // Walks the groups of the scan and not the selected set, so no prefix is sent that the scan
      // did not list. With a/ and b/ found and a/ alone ticked, the body is just the prefixes with
      // a/; individualFiles is missing altogether unless that row is ticked.
      const body = {
        prefixes: found.groups.map(({ prefix }) => prefix).filter((prefix) => selection.folders.has(prefix)),
        ...(selection.files && { individualFiles: found.individualFiles }),
      };
      setPurged(await purgeOrphans(body));
      // Runs after the server has answered, so a failed deletion leaves list and ticks in place
      // for another try. The selection is the one this call was started with, thus the one that
      // was sent.
      setScan(withoutSelected(found, selection));
      setSelection(NOTHING_SELECTED);
      // Deleting may have touched the submission records shown elsewhere, so their cached query is
      // marked stale; the dialog does not wait for it.
      void queryClient.invalidateQueries({ queryKey: submissionRecordsQuery.queryKey });
    } catch (reason) {
      setError(describeServerError(reason, t));
    }
    // Reached after success and failure alike, since the catch does not throw again; the button
    // would otherwise stay busy.
    setPurging(false);
  };

  // Stays 0 until there is a scan, which keeps the delete button away.
  const selectedCount = scan ? countSelected(scan, selection) : 0;
  return (
    <Dialog open onClose={onClose} title={t('settings:developer.dbCleanup')} width={560}>
      <DialogBody className="flex flex-col gap-3">
        {error && <Notice tone="danger">{error}</Notice>}
        {!scan && !error && (
          <div className="flex items-center gap-2 text-muted-foreground">
            <Spinner />
            {t('settings:dbCleanup.scanning')}
          </div>
        )}
        {scan && <Findings scan={scan} selection={selection} onSelect={setSelection} />}
        {purged && <PurgeSummary {...purged} />}
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose}>{t('common:button.close')}</Button>
        {scan && selectedCount > 0 && (
          <Button variant="destructive" busy={isPurging} onClick={() => void purge(scan)}>
            {!isPurging && <Trash2 />}
            {t('settings:dbCleanup.delete', { count: selectedCount })}
          </Button>
        )}
      </DialogFooter>
    </Dialog>
  );
}

interface FindingsProps {
  scan: OrphanScanResult;
  selection: OrphanSelection;
  /**
   * Gets the complete selection, not a change to it, so a row copies the half it does not touch:
   * ticking a folder keeps files as it was.
   */
  onSelect: (selection: OrphanSelection) => void;
}

function Findings({ scan, selection, onSelect }: FindingsProps): ReactElement {
  const { t } = useTranslation('settings');
  const { groups, individualCount, renameVictimsCleaned, skippedRoots } = scan;
  // Counts a selection of everything, so the total follows the same counting as the number on the
  // delete button.
  const total = countSelected(scan, selectAllOrphans(scan));
  return (
    <>
      <DbCleanupSkippedNotice skippedRoots={skippedRoots} />
      {renameVictimsCleaned > 0 && (
        <Notice>{t('dbCleanup.autoCleaned', { count: renameVictimsCleaned })}</Notice>
      )}
      {total === 0 ? (
        <p className="text-muted-foreground">{t('dbCleanup.nothing')}</p>
      ) : (
        <>
          <div className="flex items-center gap-1">
            <span className="flex-1">
              {t('dbCleanup.found', { total, groups: groups.length })}
              {individualCount > 0 && t('dbCleanup.foundIndividual', { files: individualCount })}
            </span>
            <Button size="sm" variant="ghost" onClick={() => onSelect(selectAllOrphans(scan))}>
              {t('common:button.selectAll')}
            </Button>
            <Button size="sm" variant="ghost" onClick={() => onSelect(NOTHING_SELECTED)}>
              {t('common:button.clear')}
            </Button>
          </div>
          <ScrollArea className="max-h-[40vh] rounded-lg border bg-card px-3 py-1">
            {groups.map(({ prefix, count }) => (
              <OrphanRow
                key={prefix}
                checked={selection.folders.has(prefix)}
                count={count}
                onToggle={() =>
                  onSelect({ ...selection, folders: toggleFolder(selection.folders, prefix, groups) })
                }
              >
                <code className="text-sm wrap-anywhere">{prefix}</code>
              </OrphanRow>
            ))}
            {individualCount > 0 && (
              <OrphanRow
                checked={selection.files}
                count={individualCount}
                onToggle={() => onSelect({ ...selection, files: !selection.files })}
              >
                {t('dbCleanup.individualFiles')}
              </OrphanRow>
            )}
          </ScrollArea>
        </>
      )}
    </>
  );
}

interface OrphanRowProps {
  checked: boolean;
  count: number;
  /**
   * Told nothing about the new state; the caller works it out from the selection it holds.
   */
  onToggle: () => void;
  children: ReactNode;
}

function OrphanRow({ checked, count, onToggle, children }: OrphanRowProps): ReactElement {
  return (
    <Checkbox checked={checked} onCheckedChange={onToggle} className="flex">
      {children} <span className="text-muted-foreground">({count})</span>
    </Checkbox>
  );
}

/**
 * Lists the counts per table under the names the server uses, untranslated, below the translated
 * total.
 */
function PurgeSummary({ deleted, totalDeleted }: OrphanPurgeResult): ReactElement {
  const { t } = useTranslation('settings');
  return (
    <Notice tone="success">
      {t('dbCleanup.deleted', { count: totalDeleted })}
      {Object.entries(deleted).map(([table, count]) => (
        <div key={table} className="text-sm text-muted-foreground">
          {table}: {count}
        </div>
      ))}
    </Notice>
  );
}
