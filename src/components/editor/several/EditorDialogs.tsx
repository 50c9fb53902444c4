import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';

/* What the editor of several files asks. */

interface DiscardChangesDialogProps {
  open: boolean;
  dirtyCount: number;
  onDiscard: () => void;
  onKeepEditing: () => void;
}

export function DiscardChangesDialog({
  open,
  dirtyCount,
  onDiscard,
  onKeepEditing,
}: DiscardChangesDialogProps): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <Dialog
      open={open}
      onClose={onKeepEditing}
      title={t('metadata.discardConfirmTitle', { count: dirtyCount })}
      width={384}
      closeButton={false}
      alert
    >
      <DialogFooter>
        <Button onClick={onKeepEditing}>{t('metadata.discardConfirmKeep')}</Button>
        <Button variant="destructive" onClick={onDiscard}>
          {t('metadata.discardConfirmDiscard')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}

interface MissingFilesDialogProps {
  open: boolean;
  missingNames: readonly string[];
  remainingCount: number;
  onSaveRemaining: () => void;
  onCancel: () => void;
}

export function MissingFilesDialog({
  open,
  missingNames,
  remainingCount,
  onSaveRemaining,
  onCancel,
}: MissingFilesDialogProps): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <Dialog open={open} onClose={onCancel} title={t('metadata.missingFilesTitle')} closeButton={false} alert>
      <DialogBody>
        <ul className="font-mono text-sm select-text">
          {missingNames.map((name) => (
            <li key={name} className="truncate" title={name}>
              {name}
            </li>
          ))}
        </ul>
      </DialogBody>
      <DialogFooter>
        <Button onClick={onCancel}>{t('metadata.missingFilesCancel')}</Button>
        <Button variant="primary" disabled={remainingCount === 0} onClick={onSaveRemaining}>
          {t('metadata.missingFilesSaveRemaining', { count: remainingCount })}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
