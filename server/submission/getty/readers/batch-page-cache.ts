/* The overview's listing, kept for the check that follows it: the pages that the user ticked are those they saw. */
import type { BatchRecord } from '../portal/api/batch-list';
import { log } from '../portal/log';

const KEPT_MS = 10 * 60_000;

let kept: { pages: BatchRecord[][]; until: number } | undefined;

/** The first page first. */
export function keepBatchPages(pages: BatchRecord[][]): void {
  kept = { pages, until: Date.now() + KEPT_MS };
}

/** Serves once. */
export function takeBatchPages(): BatchRecord[][] {
  const pages = kept && Date.now() < kept.until ? kept.pages : [];
  kept = undefined;
  return pages;
}

export function invalidateBatchCache(): void {
  if (kept) log('batch cache invalidated (batch deleted on ESP)');
  kept = undefined;
}
