import type { QueueRow } from '../../../common/agencies/statuses';

type Row = Pick<QueueRow, 'batch_id' | 'platform' | 'folder' | 'status' | 'created_at'>;

export interface QueueBatch {
  batchId: Row['batch_id'];
  platform: Row['platform'];
  folder: Row['folder'];
  count: number;
  /** How many of its records have each status. */
  statuses: Record<string, number>;
  createdAt: Row['created_at'];
}

/** In the order in which the batches first appear. */
export function groupQueueRecordsByBatch(records: readonly Row[]): QueueBatch[] {
  const batches = new Map<Row['batch_id'], QueueBatch>();
  for (const { batch_id: batchId, platform, folder, status, created_at: createdAt } of records) {
    const batch = batches.get(batchId) ?? { batchId, platform, folder, count: 0, statuses: {}, createdAt };
    batch.count++;
    batch.statuses[status] = (batch.statuses[status] ?? 0) + 1;
    batches.set(batchId, batch);
  }
  return [...batches.values()];
}
