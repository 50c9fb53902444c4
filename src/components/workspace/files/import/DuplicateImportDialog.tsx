/*
 * Asks what to do with picked files whose names the folder already has, and lists those names. The
 * dialog keeps no state: it is open as long as `duplicates` is not null, so an empty array would
 * open it too. A button hands the decision to the caller, who must set `duplicates` back to null
 * to close the dialog and then carry the import on or end it.
 */
import { TriangleAlert } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { DuplicateAction } from '../../../../lib/files/upload';
import { Button } from '../../../ui/button';
import { Dialog, DialogBody } from '../../../ui/dialog';
import { ScrollArea } from '../../../ui/display';

export interface DuplicateImportDialogProps {
  /** Names that the folder has already; null while there is no question. */
  duplicates: readonly string[] | null;
  /**
   * Gets 'skip' or 'rename' from the buttons here; the one answer covers the whole list.
   */
  onChoice: (action: DuplicateAction) => void;
  /**
   * Serves the Cancel button and the dialog's own close request alike, so both ways out must mean
   * that nothing is imported.
   */
  onCancel: () => void;
}

export function DuplicateImportDialog({
  duplicates,
  onChoice,
  onCancel,
}: DuplicateImportDialogProps): ReactElement {
  const { t } = useTranslation(['workspace', 'common']);
  return (
    <Dialog
      open={duplicates !== null}
      onClose={onCancel}
      title={
        <span className="flex items-center gap-2">
          <TriangleAlert className="size-4 flex-none text-warning" aria-hidden />
          {t('duplicate.title', { count: duplicates?.length ?? 0 })}
        </span>
      }
      width={384}
      closeButton={false}
    >
      <DialogBody className="flex flex-col gap-3">
        <ScrollArea
          tabIndex={0}
          className="max-h-48 rounded-md border bg-background px-2 py-1 text-sm leading-6"
        >
          <ul>
            {duplicates?.map((name, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: files of one name may come from several folders
              <li key={at} className="truncate" title={name}>
                {name}
              </li>
            ))}
          </ul>
        </ScrollArea>
        <div className="flex flex-col gap-1.5">
          <Button variant="primary" onClick={() => onChoice('skip')}>
            {t('duplicate.skipAll')}
          </Button>
          <Button onClick={() => onChoice('rename')}>{t('duplicate.renameAll')}</Button>
          <Button variant="ghost" onClick={onCancel}>
            {t('common:button.cancel')}
          </Button>
        </div>
      </DialogBody>
    </Dialog>
  );
}
