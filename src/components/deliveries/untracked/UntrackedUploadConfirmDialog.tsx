import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, type UntrackedAgency } from '../../../../common/agencies/agencies';
import type { ContentTypePick } from '../../../../common/agencies/content-type';
import type { EnrichedFile } from '../../../../common/library/records';
import { MaybeOnSaleNotice } from '../../common/MaybeOnSaleNotice';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { ContentTypeOverridePicker } from '../ContentTypeOverridePicker';

interface UntrackedUploadConfirmDialogProps {
  agency: UntrackedAgency;
  files: readonly EnrichedFile[];
  /** Follows the question. */
  note?: string;
  onConfirm: (pick?: ContentTypePick) => void;
  onCancel: () => void;
}

/** Mounted only while it asks, so that a pick never outlives its upload. */
export function UntrackedUploadConfirmDialog({
  agency,
  files,
  note = '',
  onConfirm,
  onCancel,
}: UntrackedUploadConfirmDialogProps): ReactElement {
  const { t } = useTranslation('operate');
  const [pick, setPick] = useState<ContentTypePick>();
  const title = t('untracked.uploadConfirm', { count: files.length, agency: AGENCIES[agency].name });
  return (
    <Dialog
      open
      alert
      onClose={onCancel}
      closeButton={false}
      width={480}
      title={<span className="text-base">{title + note}</span>}
    >
      <DialogBody className="flex flex-col gap-3">
        <ContentTypeOverridePicker
          agency={agency}
          files={files}
          pick={pick}
          onPickChange={setPick}
          singleRow
        />
        <MaybeOnSaleNotice files={files} />
      </DialogBody>
      <DialogFooter>
        <Button onClick={onCancel}>{t('common:button.cancel')}</Button>
        <Button variant="primary" onClick={() => onConfirm(pick)}>
          {t('common:button.upload')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
