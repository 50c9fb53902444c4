import type { OrphanPurgeResult, OrphanScanResult } from '../../../common/library/operation-results';
import { type Answer, callServer, fetchJson } from '../client/api';

/* The records of files that are gone from the disk. */

const PURGE = '/api/db/orphan-purge';

export function scanForOrphans(signal: AbortSignal): Promise<OrphanScanResult> {
  return fetchJson('/api/db/orphan-scan', { signal });
}

export function purgeOrphans(body: {
  prefixes: string[];
  individualFiles?: OrphanScanResult['individualFiles'];
}): Promise<OrphanPurgeResult> {
  return fetchJson(PURGE, { method: 'POST', body });
}

/** A refusal is an answer: it may say that only the drive is away. */
export function purgeFolder(folder: string): Promise<Answer> {
  return callServer(PURGE, { method: 'POST', body: { prefixes: [folder] } });
}
