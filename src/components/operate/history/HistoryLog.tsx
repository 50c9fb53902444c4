import { useQuery } from '@tanstack/react-query';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { describeServerError } from '../../../lib/client/api';
import { fetchHistoryLog } from '../../../lib/jobs/history';
import { Foldable } from '../../common/Foldable';
import { LogLines } from '../../common/RunLogView';

interface HistoryLogProps {
  rowId: string;
  isOpen: boolean;
  onToggle: () => void;
}

/** The log of a past run, which is fetched when it is opened. */
export function HistoryLog({ rowId, isOpen, onToggle }: HistoryLogProps): ReactElement {
  const { t } = useTranslation('submission');
  const { data: lines, error } = useQuery({
    queryKey: ['submission-history-log', rowId],
    queryFn: () => fetchHistoryLog(rowId),
    enabled: isOpen,
    // A row never changes.
    staleTime: Number.POSITIVE_INFINITY,
  });
  return (
    <Foldable title={t('history.log')} count={lines?.length} open={isOpen} onOpenChange={onToggle}>
      {lines && <LogLines lines={lines} />}
      {error && <p className="text-xs text-destructive">{describeServerError(error, t)}</p>}
    </Foldable>
  );
}
