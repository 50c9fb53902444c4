/* The portal's answer about one file. Its shape is not published, so whatever is not understood decides nothing. */
import type { Page } from 'puppeteer-core';
import { isRecord, parseRecord } from '../../../../common/json';
import { isSignedOutAnswer } from '../../browser/login-page';
import { isOk } from '../../browser/portal-request';
import { type LookupAnswer, lookUpEach } from '../../checks/verdicts/in-browser';
import type { StatusRefreshItem } from '../../core/verdict-readers';
import { PORTAL_URLS } from '../portal/urls';

export const SHUTTERSTOCK_DELETED_REASON = 'asset_deleted';

const LOOKUP_CONCURRENCY = 4;
const LOOKUP_GAP_MS = 250;
const KNOWN_STATES = ['approved', 'rejected', 'deleted', 'pending'] as const;

export interface MediaStatus {
  kind: (typeof KNOWN_STATES)[number] | 'throttled' | 'login' | 'unknown';
  reviewDatetime?: string;
}

/** In the order of the items. */
export function fetchShutterstockMediaStatuses(
  page: Page,
  items: readonly StatusRefreshItem[],
  signal?: AbortSignal,
): Promise<LookupAnswer[]> {
  const requests = items.map(({ id, mediaType }) => ({
    url: `${PORTAL_URLS.portal}/api/next/media/${mediaType}/${encodeURIComponent(id)}`,
  }));
  return lookUpEach(page, requests, { concurrency: LOOKUP_CONCURRENCY, gapMs: LOOKUP_GAP_MS, signal });
}

export function classifyShutterstockMediaStatus(answer: LookupAnswer): MediaStatus {
  const { status, text } = answer;
  if (status === 0 || isSignedOutAnswer(answer)) return { kind: 'login' };
  if (status === 403 || status === 429) return { kind: 'throttled' };
  const media = isOk(answer) && parseRecord(text)?.data;
  if (!isRecord(media)) return { kind: 'unknown' };
  const kind = KNOWN_STATES.find((state) => state === media.status) ?? 'unknown';
  return typeof media.reviewDatetime === 'string' ? { kind, reviewDatetime: media.reviewDatetime } : { kind };
}
