import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { memo, type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import {
  clearAgencyHistory,
  deleteHistoryRows,
  fetchHistoryRows,
  historyKey,
} from '../../../lib/jobs/history';
import { notify } from '../../../lib/shell/toast';
import { useToday } from '../../../lib/view/use-today';
import { InView } from '../../common/InView';
import { Button } from '../../ui/button';
import { oneClick } from '../../ui/dialog';
import { toggleInSet } from '../../workspace/lists/filter';
import { type HistoryRunActions, HistoryRunRow } from './HistoryRunRow';
import { dayHeading, groupRunsByDay, toHistoryViewRuns } from './history-runs';

interface SubmissionHistoryViewProps extends HistoryRunActions {
  agency: TrackedAgency;
}

const FRESH_MS = 30_000;
const CARD_HEIGHT = 70;

/** An agency's past runs: what each did, and why a file did not get there. */
export const SubmissionHistoryView = memo(function SubmissionHistoryView({
  agency,
  ...actions
}: SubmissionHistoryViewProps): ReactElement {
  const { t } = useTranslation('submission');
  const today = useToday();
  const queryClient = useQueryClient();
  const [unfolded, setUnfolded] = useState<ReadonlySet<string>>(new Set());
  const { data: runs = [], isLoading } = useQuery({
    queryKey: historyKey(agency),
    queryFn: async () => toHistoryViewRuns(await fetchHistoryRows(agency)),
    staleTime: FRESH_MS,
  });
  const readAgain = () => queryClient.invalidateQueries({ queryKey: historyKey(agency) });
  const clear = useMutation({
    mutationFn: () => clearAgencyHistory(agency),
    onSuccess: readAgain,
    onError: ({ message }) => notify.error(message),
  });

  if (runs.length === 0) {
    return (
      <p className="py-6 text-center text-sm text-muted-foreground">
        {isLoading ? 'Loading...' : t('history.noRecords')}
      </p>
    );
  }
  return (
    <div className="relative flex flex-col gap-2">
      <Button
        variant="ghost"
        size="sm"
        className="absolute end-0 top-0 text-xs"
        disabled={clear.isPending}
        onClick={() => clear.mutate()}
      >
        {t('history.clearAll')}
      </Button>
      {groupRunsByDay(runs).map(([day, runsOfDay]) => (
        <section key={day} className="flex flex-col gap-1.5">
          <h3 className="text-xs leading-6 font-semibold text-muted-foreground">
            {dayHeading(day, today, t)}
          </h3>
          {runsOfDay.map((run) => {
            const key = run.runId ?? run.id;
            return (
              <InView key={key} estimatedHeight={CARD_HEIGHT}>
                {() => (
                  <HistoryRunRow
                    run={run}
                    agency={agency}
                    isUnfolded={(part) => unfolded.has(`${part} ${key}`)}
                    onFold={(part) => setUnfolded(toggleInSet(unfolded, `${part} ${key}`))}
                    onRemove={oneClick(() => void deleteHistoryRows(run.memberIds).then(readAgain))}
                    {...actions}
                  />
                )}
              </InView>
            );
          })}
        </section>
      ))}
    </div>
  );
});
