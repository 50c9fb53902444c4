import type { QueueRow } from '../../../../common/agencies/statuses';
import { parseList } from '../../../../common/json';
import { prepared } from '../../storage/database';
import { IN_LIST } from '../rows';

/** The Adobe batches that earlier versions left unfinished. Nothing adds to them; users can see and remove them. */

/** Newest first. Whoever wants to delete a damaged row must see it: keywords that are no list are none. */
export function getAllQueueRows(): QueueRow[] {
  return prepared<Omit<QueueRow, 'keywords'> & { keywords: string }>(
    'SELECT * FROM ms_submission_queue ORDER BY created_at DESC',
  )
    .all()
    .map((row) => ({ ...row, keywords: (parseList(row.keywords) ?? []) as string[] }));
}

export function deleteAllQueueRows(): number {
  return prepared('DELETE FROM ms_submission_queue').run().changes;
}

export function deleteQueueRowsByBatchIds(batchIds: readonly string[]): number {
  return prepared(`DELETE FROM ms_submission_queue WHERE batch_id ${IN_LIST}`).run(JSON.stringify(batchIds))
    .changes;
}
