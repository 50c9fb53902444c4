/* The portal's bulk update replaces each field that it is given, so every field is sent whole. */
import type { Page } from 'puppeteer-core';
import { parseRecord } from '../../../../../common/json';
import { isOk } from '../../../browser/portal-request';
import { chunkArray } from '../../../core/files/batch-grouping';
import { type CsvRow, idOf, MAX_KEYWORDS, type PortalMediaRecord } from '../media';
import { sendToPortal } from '../requests';
import { readReleaseIds, releasesToAttach, unionReleaseIds } from './release-ids';
import { descriptionOf, keywordsOf } from './verdict';

const BULK_UPDATE_ENDPOINT = '/api/next/media/bulk/update';
const BULK_UPDATE_CHUNK = 50;
/** These may be meant for one photo of a call. Any other refusal is for all of them. */
const REFUSED_FOR_CONTENT = [400, 404, 422];
const LOGGED_BODY_LENGTH = 300;

export interface RepairUpdate {
  id: string;
  description: string;
  keywords: readonly unknown[];
  categoryIds: readonly string[];
  releases: unknown;
  isAdult: boolean;
  /** Those that this write adds. */
  attachReleaseIds: string[];
}

/** What the portal holds stays; the row fills the gaps. */
export function buildRepairUpdate(
  record: PortalMediaRecord,
  row: CsvRow,
  categoryIds: readonly string[],
): RepairUpdate {
  const attachReleaseIds = releasesToAttach(record, row);
  const keywords = keywordsOf(record);
  return {
    id: idOf(record),
    description: descriptionOf(record) || row.description,
    keywords: keywords.length > 0 ? keywords : row.keywords.slice(0, MAX_KEYWORDS),
    categoryIds,
    releases:
      attachReleaseIds.length > 0
        ? unionReleaseIds(readReleaseIds(record.releases) ?? [], attachReleaseIds)
        : (record.releases ?? []),
    isAdult: record.isAdult === true || row.mature,
    attachReleaseIds,
  };
}

/** A call is refused as a whole, and a release may have been deleted meanwhile: who attaches one goes alone. */
export function planWriteCalls(updates: readonly RepairUpdate[]): RepairUpdate[][] {
  const attaching = updates.filter(({ attachReleaseIds }) => attachReleaseIds.length > 0);
  const others = updates.filter(({ attachReleaseIds }) => attachReleaseIds.length === 0);
  return [...attaching.map((update) => [update]), ...chunkArray(others, BULK_UPDATE_CHUNK)];
}

/**
 * Gives the ids that were refused. One photo can have its whole call refused, so that is made again by halves. Rejects
 * when a call cannot be made.
 */
export async function bulkUpdateMetadata(
  page: Page,
  updates: readonly RepairUpdate[],
  log: (line: string) => void,
): Promise<Set<string>> {
  const refused = new Set<string>();
  const calls = planWriteCalls(updates);
  for (let call = calls.shift(); call; call = calls.shift()) {
    const ids = call.map(({ id }) => id);
    const answer = await sendToPortal(page, 'POST', BULK_UPDATE_ENDPOINT, {
      ids,
      updateBody: call.map(bodyOf),
    });
    if (isOk(answer) && parseRecord(answer.text)?.success !== false) continue;
    const body = answer.text.slice(0, LOGGED_BODY_LENGTH);
    log(`bulk metadata update refused (${call.length} asset(s)): HTTP ${answer.status} ${body}`);
    const isForContent = isOk(answer) || REFUSED_FOR_CONTENT.includes(answer.status);
    if (isForContent && call.length > 1) calls.unshift(...chunkArray(call, Math.ceil(call.length / 2)));
    else for (const id of ids) refused.add(id);
  }
  return refused;
}

function bodyOf({ id, description, categoryIds, releases, keywords, isAdult }: RepairUpdate) {
  return {
    id,
    description,
    categories: categoryIds,
    releases,
    keywords,
    is_adult: isAdult,
    submitter_note: '',
  };
}
