import { useQuery } from '@tanstack/react-query';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { tryCountFolderFiles } from '../../../../lib/folders/folders';
import { Button } from '../../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { Notice } from '../../../ui/display';
import type { FolderMovePlan } from '../../folders/moves/folder-move-plan';

interface MoveFolderDialogProps {
  plan: FolderMovePlan;
  /** `updateContentType` gives the folder the type of its new surroundings. */
  onMove: (updateContentType: boolean) => void;
  onCancel: () => void;
}

/** The last question before a folder moves. */
export function MoveFolderDialog({ plan, onMove, onCancel }: MoveFolderDialogProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { source, sourceName, targetName, sourceType, destType, crossType } = plan;
  const keepsType = crossType && destType === 'Default';
  return (
    <Dialog
      open
      alert
      closeButton={false}
      onClose={onCancel}
      title={t('folderTree.moveConfirmTitle')}
      description={t('folderTree.moveConfirmBody', { source: sourceName, destination: targetName })}
    >
      <DialogBody className="flex flex-col gap-3">
        <FileCount folder={source} />
        <p className="text-sm text-muted-foreground">{t('folderTree.moveConfirmDataWarning')}</p>
        {crossType && (
          <Notice tone="warning">
            {t('folderTree.moveConfirmTypeWarning', { from: sourceType, to: destType })}
          </Notice>
        )}
      </DialogBody>
      <DialogFooter>
        <Button onClick={onCancel}>{t('common:button.cancel')}</Button>
        {keepsType && <Button onClick={() => onMove(false)}>{t('folderTree.moveKeepType')}</Button>}
        <Button variant="primary" onClick={() => onMove(crossType)}>
          {t(crossType ? 'folderTree.moveChangeType' : 'folderTree.moveConfirmAction')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}

/** Counted anew for each question; nobody has to wait for it. */
function FileCount({ folder }: { folder: string }): ReactElement {
  const { t } = useTranslation('workspace');
  const { data: count, isPending } = useQuery({
    queryKey: ['folder-file-count', folder],
    queryFn: () => tryCountFolderFiles(folder),
    gcTime: 0,
  });
  if (isPending) return <p>{t('folderTree.moveConfirmCountPending')}</p>;
  if (typeof count !== 'number') return <p>{t('folderTree.moveConfirmCountUnavailable')}</p>;
  return <p>{t('folderTree.moveConfirmCount', { count })}</p>;
}
