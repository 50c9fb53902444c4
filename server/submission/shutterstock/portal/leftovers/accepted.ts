/* Which records belong to the files that the portal took. It goes on listing them for a while. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { fetchIngestedMediaResult } from '../awaiting-read';
import type { BatchFile } from '../batch-files';
import { log } from '../log';
import { groupByNameKey, idOf, mediaTypeOf, type PortalMediaRecord, uploadTimeOf } from '../media';
import { chunkStartOnPortal } from './rules';

/** The awaiting list by name key. */
export type IngestedIndex = Map<string, { id: string; uploadedAtMs: number | null }[]>;

export interface KnownRecords {
  /** By name, the record that is this upload's card. */
  ownRecordIds: ReadonlyMap<string, string>;
  /** The list before the first click. */
  baseline: IngestedIndex | null;
  chunkUploadStartedAt?: number;
  serverOffsetMs: number | null;
}

/** Null for every failure, since a name that the index lacks counts as accepted. Never throws. */
export async function readIngestedIndex(page: Page, isVideo: boolean): Promise<IngestedIndex | null> {
  try {
    const { ok, records, reason } = await fetchIngestedMediaResult(page, mediaTypeOf(isVideo));
    if (ok) return indexIngested(records);
    log(`ingested-list read failed: ${reason}`);
  } catch (error) {
    log(`ingested-list read failed: ${errorText(error)}`);
  }
  return null;
}

export function indexIngested(records: readonly PortalMediaRecord[]): IngestedIndex {
  const entryOf = (record: PortalMediaRecord) => ({ id: idOf(record), uploadedAtMs: uploadTimeOf(record) });
  return new Map([...groupByNameKey(records)].map(([key, group]) => [key, group.map(entryOf)]));
}

/** Every id under which the portal may go on listing a file that it has accepted. */
export function acceptedIdsOf(name: string, file: BatchFile, known: KnownRecords): string[] {
  const { recordIds = [], outcome } = file;
  const start = chunkStartOnPortal(known);
  const ids = [...recordIds, known.ownRecordIds.get(name)].filter((id) => id !== undefined);
  if (ids.length === 0 && start !== null) {
    for (const { id, uploadedAtMs } of known.baseline?.get(shutterstockNameKey(name)) ?? [])
      if (uploadedAtMs !== null && uploadedAtMs >= start) ids.push(id);
  }
  // The media id need not be the record's.
  return [...new Set(outcome ? [...ids, outcome.mediaId] : ids)];
}
