import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { type ActiveWork, useActiveTotal } from '../../../processing/active-work';
import {
  cancelClose,
  closeNow,
  closeWhenDone,
  useClosePending,
  useCloseQuestion,
  useDrainBeforeClose,
} from '../../../processing/closing';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter, useIsAsked } from '../../ui/dialog';
import { Progress } from '../../ui/display';

/** What the user sees who closes the window while work runs. In both, Cancel comes first and has the focus. */
export function CloseDialogs(): ReactElement | null {
  const question = useCloseQuestion();
  const { closePending, drainTotal } = useClosePending();
  const active = useActiveTotal();
  // What the window waits for may itself wait for an answer, and the dialog would lie over that question.
  const isAsked = useIsAsked();
  useDrainBeforeClose(active);
  if (question) return <CloseConfirmDialog counts={question} />;
  return closePending && !isAsked ? <CloseWaitingDialog total={drainTotal} active={active} /> : null;
}

function CloseConfirmDialog({ counts: { ai, submission, files } }: { counts: ActiveWork }): ReactElement {
  const { t } = useTranslation('common');
  const parts = [
    ai > 0 && t('closeConfirm.aiCount', { count: ai }),
    submission > 0 && t('closeConfirm.submissionCount', { count: submission }),
    files > 0 && t('closeConfirm.filesCount', { count: files }),
  ];
  return (
    <Dialog
      open
      onClose={cancelClose}
      title={t('closeConfirm.title')}
      description={t('closeConfirm.body')}
      closeButton={false}
      alert
    >
      <DialogBody>
        <p className="font-medium">{parts.filter(Boolean).join(' · ')}</p>
        <p className="mt-2">{t('closeConfirm.resumable')}</p>
      </DialogBody>
      <DialogFooter>
        <Button onClick={cancelClose}>{t('closeConfirm.cancel')}</Button>
        <Button variant="primary" onClick={closeWhenDone}>
          {t('closeConfirm.closeWhenDone')}
        </Button>
        <Button variant="destructive" onClick={closeNow}>
          {t('closeConfirm.closeNow')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}

function CloseWaitingDialog({ total, active }: { total: number; active: number }): ReactElement {
  const { t } = useTranslation('common');
  const done = Math.max(0, total - active);
  const progress = t('closeConfirm.waitingProgress', { done, total });
  return (
    <Dialog
      open
      onClose={cancelClose}
      title={t('closeConfirm.waitingTitle')}
      description={t('closeConfirm.waitingBody')}
      closeButton={false}
      dismissible={false}
    >
      <DialogBody>
        <Progress value={done > 0 ? done / total : null} label={progress} />
      </DialogBody>
      <DialogFooter note={progress}>
        <Button onClick={cancelClose}>{t('closeConfirm.cancel')}</Button>
      </DialogFooter>
    </Dialog>
  );
}
