/*
 * Asks before an FTP destination is deleted and carries the deletion out. On opening it fetches
 * how many uploads are recorded for the destination; that count decides the wording and whether a
 * word must be typed. A confirmed deletion either ends in onDeleted or leaves the dialog open with
 * a warning, ready for another try.
 */
import { useQuery } from '@tanstack/react-query';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DestinationView } from '../../../../common/agencies/deliveries/destinations';
import { fetchUploadedCount, useDestinationChanges } from '../../../lib/agencies/deliveries/destinations';
import { ConfirmDialog } from '../../common/ConfirmDialog';

/**
 * Used both as the word to be typed and in the placeholder that names it, so the two cannot drift
 * apart.
 */
const FTP_DELETE_CONFIRM_WORD = 'Confirm Delete';

interface FtpDestinationDeleteDialogProps {
  destination: DestinationView;
  onCancel: () => void;
  onDeleted: () => void;
}

/** With a destination goes the record of what was sent to it. Unless that is known to be empty, a word must be typed. */
export function FtpDestinationDeleteDialog({
  destination: { id, name, host },
  onCancel,
  onDeleted,
}: FtpDestinationDeleteDialogProps): ReactElement {
  const { t } = useTranslation('settings');
  const { deleteDestination } = useDestinationChanges();
  const [deleting, setDeleting] = useState(false);
  const [warning, setWarning] = useState<string>();
  // While this is pending the confirm button is disabled, so the missing demand for a word has no
  // effect yet. If it fails, count stays undefined, which is not 0, and the word is required.
  const { data: count, isPending } = useQuery({
    queryKey: ['ftp-destination-uploaded-count', id],
    queryFn: () => fetchUploadedCount(id),
    retry: false,
    // The count of an earlier opening could waive the word.
    gcTime: 0,
  });

  // Confirming is disabled from here until the answer is in, which prevents a second request.
  const remove = async () => {
    setDeleting(true);
    const outcome = await deleteDestination(id);
    setDeleting(false);
    // A 404 means the destination is already gone, which is the wanted result, so it counts as
    // deleted.
    if (outcome.ok || outcome.error.status === 404) return onDeleted();
    const { code, message } = outcome.error;
    setWarning(code === 'busy' ? t('ftp.delete.busy', { name }) : t('ftp.delete.failed', { message }));
  };

  return (
    <ConfirmDialog
      open
      variant="destructive"
      title={t('ftp.delete.title', { name })}
      description={
        count === undefined ? t('ftp.delete.bodyUnknown', { host }) : t('ftp.delete.body', { count, host })
      }
      requireTypedConfirmation={isPending || count === 0 ? undefined : FTP_DELETE_CONFIRM_WORD}
      typedPlaceholder={t('ftp.delete.typedPlaceholder', { word: FTP_DELETE_CONFIRM_WORD })}
      confirmLabel={t('ftp.delete.confirm')}
      cancelLabel={t('ftp.delete.cancel')}
      confirmDisabled={isPending || deleting}
      additionalWarning={warning}
      onConfirm={() => void remove()}
      onCancel={onCancel}
    />
  );
}
