import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { TRACKED_AGENCIES } from '../../../../common/agencies/agencies';
import { isSubmittedOrApproved } from '../../../lib/agencies/schedule-rules';
import { onServerEventsResumed } from '../../../lib/client/event-bus';
import { deleteConfirmText } from '../../../lib/files/files';
import { useFileMoves } from '../../../lib/files/metadata-news';
import type { ConfirmDialogProps } from '../../common/ConfirmDialog';
import type { GridFile } from '../lists/grid-file';

type AskedFiles = readonly GridFile[];

interface DeleteConfirm {
  /**
   * False at once when there is nothing to delete or another question waits for its answer, and as soon as one of the
   * files is renamed, moved or deleted elsewhere: another photo may have its name by the time of the answer.
   */
  confirmFileDelete: (files: AskedFiles) => Promise<boolean>;
  dialogProps: ConfirmDialogProps;
}

export function useDeleteConfirm(): DeleteConfirm {
  const { t } = useTranslation('common');
  /** The words stay while the dialog fades away. */
  const [question, setQuestion] = useState<{ asked: AskedFiles; files?: AskedFiles }>({ asked: [] });
  const waiting = useRef<(agreed: boolean) => void>(undefined);

  const answer = useCallback((agreed: boolean) => {
    setQuestion(({ asked }) => ({ asked }));
    waiting.current?.(agreed);
    waiting.current = undefined;
  }, []);

  const confirmFileDelete = useCallback((files: AskedFiles) => {
    if (files.length === 0 || waiting.current) return Promise.resolve(false);
    setQuestion({ asked: files, files });
    return new Promise<boolean>((resolve) => {
      waiting.current = resolve;
    });
  }, []);

  useFileMoves('files:left', question.files, () => answer(false));
  // A phone that was asleep has heard of nothing.
  useEffect(() => onServerEventsResumed(() => answer(false)), [answer]);
  useEffect(() => () => answer(false), [answer]);

  const { asked } = question;
  const isSubmitted = asked.some((file) => TRACKED_AGENCIES.some((id) => isSubmittedOrApproved(file, id)));
  const loss = t('dialog.deleteForGood', { count: asked.length });
  return {
    confirmFileDelete,
    dialogProps: {
      open: question.files !== undefined,
      title: deleteConfirmText(
        t,
        asked.map(({ name }) => name),
      ),
      description: isSubmitted ? `${loss}\n${t('dialog.agenciesKeep')}` : loss,
      confirmLabel: t('button.delete'),
      cancelLabel: t('button.cancel'),
      variant: 'destructive',
      defaultToCancel: true,
      onConfirm: () => answer(true),
      onCancel: () => answer(false),
    },
  };
}
