/* The files of a batch and their metadata, asked from inside the page. */
import { STATUS_CODES } from 'node:http';
import type { Page } from 'puppeteer-core';
import { parseList } from '../../../../../common/json';
import { readList } from '../../../browser/list-read';
import { assertAnswered, isOk, requestFromPage, writeFromPage } from '../../../browser/portal-request';
import { logAs } from '../log';
import { assertNotSignedOut, BATCHES_API } from '../urls';

export interface GettyContribution {
  id: string | number;
  /** The number that the rest of Getty knows the file by. */
  master_id?: string | number;
  /** Null or empty until the portal has named a fresh upload. */
  file_name?: string | null;
  submittable?: boolean;
  errors?: Record<string, unknown> | null;
  headline?: string | null;
  thumbnail_url?: string | null;
  specific_type?: string;
}

export interface GettyKeyword {
  term: string;
  term_id?: string | number;
  /** False for a term outside the portal's vocabulary. */
  valid?: boolean;
  readonly?: boolean;
}

/** What is left out stays as it is; `keywords` replaces the whole set. */
export interface ContributionUpdate {
  id: GettyContribution['id'];
  headline?: string;
  caption?: string;
  country_of_shoot?: string;
  shot_speed?: string;
  recorded_date?: string;
  created_date?: string;
  camera_shot_date?: string;
  keywords?: GettyKeyword[];
}

const ASSET_TYPES = new Map([
  ['IstockEditorialStill', 'istock_editorial_still'],
  ['IstockCreativeVideo', 'istock_creative_video'],
  ['IstockEditorialVideo', 'istock_editorial_video'],
]);

const log = logAs('getty-meta');

/** Without both flags an illustration never gets its name. */
export function contributionsPath(batchId: string): string {
  return `${BATCHES_API}/${batchId}/contributions?with_asset_view_data=true&with_brief_notes=true`;
}

export async function fetchContributions(
  page: Page,
  batchId: string,
  signal?: AbortSignal,
): Promise<GettyContribution[]> {
  log(`Fetching contributions for batch ${batchId}...`);
  const readPage = async () => {
    assertNotSignedOut(page.url());
    const answer = assertAnswered(await requestFromPage(page, { url: contributionsPath(batchId) }));
    assertNotSignedOut(answer.finalUrl, answer.status);
    if (!isOk(answer)) {
      throw new Error(`Fetch contributions failed: ${answer.status} ${STATUS_CODES[answer.status] ?? ''}`);
    }
    return { items: listIn<GettyContribution>(answer.text), isLast: true };
  };
  const list = await readList({ readPage, maxPages: 1, signal });
  if (!list.complete) throw list.error ?? new Error(list.reason);
  log(`Found ${list.items.length} contribution(s) in batch ${batchId}`);
  return list.items;
}

function buildBulkUpdatePayload(batchId: string, entries: readonly ContributionUpdate[]) {
  return { submission_batch_id: batchId, action: 'bulk_update', contributions: entries };
}

/** True proves little: the portal may accept the write and leave a field blank. */
export async function bulkUpdate(
  page: Page,
  batchId: string,
  entries: readonly ContributionUpdate[],
): Promise<boolean> {
  log(`Bulk updating ${entries.length} contribution(s) for batch ${batchId}...`);
  const answer = await writeFromPage(page, {
    url: `${BATCHES_API}/${batchId}/contributions/bulk_update`,
    method: 'PUT',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(buildBulkUpdatePayload(batchId, entries)),
  });
  const accepted = isOk(answer);
  log(accepted ? 'Bulk update successful' : `Bulk update failed: ${answer.status} — ${answer.text}`);
  return accepted;
}

function gettyAssetType(specificType = ''): string {
  return ASSET_TYPES.get(specificType) ?? 'istock_creative_still';
}

/** None where the portal has no title or picture yet, or does not answer with a list. */
export async function fetchSuggestions(page: Page, row: GettyContribution): Promise<GettyKeyword[]> {
  if (!row.headline || !row.thumbnail_url) return [];
  const query = new URLSearchParams({
    asset_type: gettyAssetType(row.specific_type),
    contribution_id: String(row.id),
    title: row.headline,
    image_url: row.thumbnail_url,
  });
  const { text } = await requestFromPage(page, {
    url: `/api/submission/v2/title_keyword_suggestions?${query}`,
  });
  return listIn<GettyKeyword>(text).filter((keyword) => typeof keyword?.term === 'string');
}

function listIn<Item>(text: string): Item[] {
  return (parseList(text) ?? []) as Item[];
}
