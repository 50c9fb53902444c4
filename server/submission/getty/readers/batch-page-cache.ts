import type { BatchRecord } from '../portal/api/batch-list';
import { log } from '../portal/log';

/** The pages of the portal's batch list, by their number, as the last fresh overview found them. */
export const batchPageCache = new Map<number, BatchRecord[]>();

export function invalidateBatchCache(): void {
  if (batchPageCache.size > 0) log('batch cache invalidated (batch deleted on ESP)');
  batchPageCache.clear();
}
