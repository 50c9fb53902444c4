/*
 * Asks the question that stands in the operate state, either to confirm a submission or just to
 * acknowledge a message. Each way out sets that question to null first; only agreeing also calls
 * onConfirm, with the content type that was picked. With an override the dialog shows the picker
 * and the notices for its files.
 */
import { type ReactElement, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypePick } from '../../../common/agencies/content-type';
import { useFileMoves } from '../../lib/files/metadata-news';
import { MaybeOnSaleNotice } from '../common/MaybeOnSaleNotice';
import { ContentTypeOverridePicker } from '../deliveries/ContentTypeOverridePicker';
import { AutoSubmitOffNotice, SubmitLimitNotice } from '../submit/SubmitNotices';
import { Button } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { operate, type PendingConfirm } from './operate-state';

/** Mounted for one question, so that no pick outlives it. */
export function OperateConfirmDialog({
  title,
  acknowledgeBody,
  override,
  onConfirm,
  className,
}: PendingConfirm & { className?: string }): ReactElement {
  const { t } = useTranslation('operate');
  // Undefined until somebody picks, and handed on like that.
  const [pick, setPick] = useState<ContentTypePick>();
  const cancel = useRef<HTMLButtonElement>(null);
  const close = () => operate.set({ confirm: null });
  // News of this kind about the files in question withdraws it, without calling onConfirm.
  useFileMoves('files:came', override?.files, close);
  const agree = () => {
    // Closing comes first: if onConfirm puts up another question, a later close would wipe it out.
    close();
    onConfirm?.(pick);
  };
  // With acknowledgeBody there is no cancel button; the one that is left agrees, and merely closes
  // when onConfirm is absent.
  return (
    <Dialog
      open
      alert
      className={className}
      closeButton={false}
      width={override ? 600 : undefined}
      title={title}
      description={acknowledgeBody}
      initialFocus={cancel}
      onClose={close}
    >
      <DialogBody className="flex flex-col gap-3 empty:py-2">
        {override && (
          <>
            <ContentTypeOverridePicker {...override} singleRow pick={pick} onPickChange={setPick} />
            <MaybeOnSaleNotice files={override.files} />
            <SubmitLimitNotice {...override} />
            <AutoSubmitOffNotice agency={override.agency} />
          </>
        )}
      </DialogBody>
      <DialogFooter>
        {!acknowledgeBody && (
          <Button ref={cancel} onClick={close}>
            {t('common:button.cancel')}
          </Button>
        )}
        <Button variant="primary" onClick={agree}>
          {t(acknowledgeBody ? 'resubmitNoList.dismiss' : 'common:button.submit')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
