import { queryOptions } from '@tanstack/react-query';
import type { QueueListAnswer, QueueRow } from '../../../common/agencies/statuses';
import { groupBy } from '../../../common/group-by';
import { fetchJson } from '../client/api';

/* Batches that an earlier version left unfinished. */

const QUEUE = '/api/microstock/queue';

export type LeftBatch = [batchId: string, files: QueueRow[]];

/** The newest first. */
export const submissionRecordsQuery = queryOptions({
  queryKey: ['submission-records'],
  queryFn: async (): Promise<LeftBatch[]> => {
    const { rows } = await fetchJson<QueueListAnswer>(QUEUE);
    return groupBy(rows, (row) => row.batch_id);
  },
});

export async function deleteSubmissionRecords(batchIds: readonly string[]): Promise<void> {
  await fetchJson(`${QUEUE}/delete-batch`, { method: 'POST', body: { batchIds } });
}
