/* Which records belong to the files that the portal took. It goes on listing them for a while. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { fetchIngestedMediaResult } from '../awaiting-read';
import type { AcceptedCopy } from '../batch-result';
import { log } from '../log';
import { groupByNameKey, idOf, mediaTypeOf, type PortalMediaRecord, uploadTimeOf } from '../media';
import { chunkStartOnPortal } from './rules';

/** The awaiting list by name key. */
export type IngestedIndex = Map<string, { id: string; uploadedAtMs: number | null }[]>;

export interface AcceptedCopyInput {
  /** By name, the ids it had before the click at which it left the list. */
  captured: ReadonlyMap<string, readonly string[]>;
  mediaIds: ReadonlyMap<string, string>;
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

export function acceptedCopiesOf(input: AcceptedCopyInput): AcceptedCopy[] {
  const { captured, mediaIds, ownRecordIds, baseline } = input;
  const start = chunkStartOnPortal(input);
  const uploadedSinceStart = (name: string) =>
    (baseline?.get(shutterstockNameKey(name)) ?? [])
      .filter(({ uploadedAtMs }) => start !== null && uploadedAtMs !== null && uploadedAtMs >= start)
      .map(({ id }) => id);

  return [...new Set([...captured.keys(), ...mediaIds.keys()])].map((name) => {
    const known = [...(captured.get(name) ?? []), ownRecordIds.get(name)].filter((id) => id !== undefined);
    // The media id need not be the record's.
    const ids = [...(known.length > 0 ? known : uploadedSinceStart(name)), mediaIds.get(name)];
    return { name, ids: [...new Set(ids.filter((id) => id !== undefined))] };
  });
}
