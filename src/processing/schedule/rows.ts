import { useQuery } from '@tanstack/react-query';
import type { ScheduledSubmission } from '../../../common/jobs/schedule';
import { ALL_FOLDER_CONTENTS } from '../../lib/client/queries';
import { pageQueryClient } from '../../lib/client/query-client';
import { fetchScheduleRows } from '../../lib/jobs/schedule';
import { idOfRow, inFlightScheduleKeys } from './bookkeeping';
import { followMissed } from './missed';

const ROWS_KEY = ['scheduled-submissions'];
const POLL_MS = 30_000;

let asked = 0;
let shown = 0;

/** The rows as they are now; the views get them too. Never joins a request that began before a change. */
export async function loadScheduleRows(): Promise<ScheduledSubmission[]> {
  const turn = ++asked;
  const rows = await fetchScheduleRows();
  if (turn < shown) return knownScheduleRows();
  shown = turn;
  for (const row of rows) if (row.status !== 'firing') inFlightScheduleKeys.delete(idOfRow(row));
  followMissed(rows);
  pageQueryClient()?.setQueryData(ROWS_KEY, rows);
  return rows;
}

export const knownScheduleRows = () => pageQueryClient()?.getQueryData<ScheduledSubmission[]>(ROWS_KEY) ?? [];

/** Undefined until they are read. After a failed read the last list stays. */
export function useScheduleRows(): ScheduledSubmission[] | undefined {
  return useQuery({ queryKey: ROWS_KEY, queryFn: loadScheduleRows, staleTime: 0, refetchInterval: POLL_MS })
    .data;
}

/** Does not wait for the listings with their clock marks: one of them may lie on a sleeping drive. */
export async function refreshSchedules(): Promise<void> {
  void pageQueryClient()?.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS, refetchType: 'all' });
  await loadScheduleRows().catch(() => {});
}
