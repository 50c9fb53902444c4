import type { Page } from 'puppeteer-core';
import { localDay } from '../../../../../common/local-time';
import { errorText } from '../../../../lib/error-text';
import { logAs } from '../log';
import { BATCHES_API } from '../urls';
import { accessOf, espFetch } from './esp-request';

/** A batch with its counts, as the portal lists it. */
export type BatchRecord = { id: string | number } & Record<string, unknown>;

const log = logAs('getty-cleanup');

/** Newest first. Pages count from 1. */
export function batchListPath(page = 1, today = new Date()): string {
  const until = new Date(today.getFullYear() + 1, today.getMonth(), today.getDate());
  return `${BATCHES_API}?page_size=10&page=${page}&date_from=2020-01-01&date_to=${localDay(until)}&sort_column=created_at&sort_order=DESC`;
}

/** Of a batch that was just made, so the first page will do. Nothing when it cannot be read. */
export async function fetchBatchCounts(
  page: Page,
  batchId: string,
  signal?: AbortSignal,
): Promise<BatchRecord | undefined> {
  try {
    const list = (await espFetch(batchListPath(), await accessOf(page, signal))).json();
    const batch = (list as { items?: BatchRecord[] }).items?.find(({ id }) => String(id) === batchId);
    if (!batch) log(`fetchBatchCounts: batch ${batchId} not on page 1 — cannot verify`);
    return batch;
  } catch (error) {
    log(`fetchBatchCounts: failed for batch ${batchId} — ${errorText(error)}`);
    return undefined;
  }
}

export async function deleteGettyBatch(page: Page, batchId: string, signal?: AbortSignal): Promise<void> {
  const access = await accessOf(page, signal);
  const path = `${BATCHES_API}/${batchId}`;
  log(`deleteGettyBatch: DELETE ${path}`);
  const { status } = await espFetch(path, access, 'DELETE');
  log(`deleteGettyBatch: batch ${batchId} → ${status}`);
}
