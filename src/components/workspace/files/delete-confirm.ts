import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { deleteConfirmText } from '../../../lib/files/files';
import type { ConfirmDialogProps } from '../../common/ConfirmDialog';

interface DeleteConfirm {
  /** False at once when there is nothing to delete or another question waits for its answer. */
  confirmFileDelete: (names: readonly string[]) => Promise<boolean>;
  dialogProps: ConfirmDialogProps;
}

export function useDeleteConfirm(): DeleteConfirm {
  const { t } = useTranslation('common');
  const [question, setQuestion] = useState<{ names: readonly string[]; open: boolean }>({
    names: [],
    open: false,
  });
  const waiting = useRef<(agreed: boolean) => void>(undefined);

  const answer = useCallback((agreed: boolean) => {
    setQuestion(({ names }) => ({ names, open: false }));
    waiting.current?.(agreed);
    waiting.current = undefined;
  }, []);

  const confirmFileDelete = useCallback((names: readonly string[]) => {
    if (names.length === 0 || waiting.current) return Promise.resolve(false);
    setQuestion({ names, open: true });
    return new Promise<boolean>((resolve) => {
      waiting.current = resolve;
    });
  }, []);

  useEffect(() => () => answer(false), [answer]);

  return {
    confirmFileDelete,
    dialogProps: {
      open: question.open,
      title: deleteConfirmText(t, question.names),
      description: t('dialog.deleteForGood', { count: question.names.length }),
      confirmLabel: t('button.delete'),
      cancelLabel: t('button.cancel'),
      variant: 'destructive',
      defaultToCancel: true,
      onConfirm: () => answer(true),
      onCancel: () => answer(false),
    },
  };
}
