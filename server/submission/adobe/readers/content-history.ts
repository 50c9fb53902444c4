/* The portal's answer about one file: where it stands, and why it was rejected. */
import type { Page } from 'puppeteer-core';
import { parseRecord } from '../../../../common/json';
import { isSignedOutAnswer } from '../../browser/login-page';
import { type LookupAnswer, lookUpEach } from '../../checks/verdicts/in-browser';
import { PORTAL_URLS } from '../portal/urls';

type AdobeHistoryOutcome =
  | { kind: 'approved' | 'deleted' | 'inReview' | 'notSubmitted' | 'login' | 'unknown' }
  | { kind: 'rejected'; reason?: string };

export const ADOBE_DELETED_REASON = 'Asset Deleted';

const STATES = new Map<number, AdobeHistoryOutcome['kind']>([
  [1, 'notSubmitted'],
  [4, 'approved'],
  [5, 'rejected'],
  [6, 'deleted'],
  [22, 'inReview'],
]);

const ADOBE_CAUSE_MAP: Record<number, string> = {
  2: 'Aesthetic or Commercial Appeal of Image',
  4: 'Intellectual Property Refusal',
  6: 'Non-compliant Image',
  8: 'Similar content in our collection',
  9: 'Quality Issues',
  15: 'Artifacts Problem',
  16: 'Image Out of Focus',
  17: 'Exposure Problem',
  21: 'Illustrative Editorial Issue',
  22: 'Removal: Intellectual Property rights claim',
  23: 'Font Issues',
  24: 'Thumbnail/Preview Issue',
  25: 'IP Violation in Layout, Copy or Text',
  26: 'IP Violation in Assets',
  27: 'Intellectual Property Issues',
  28: 'Guidelines Issues',
  29: 'Performance Issues',
  30: 'Audit removal: Intellectual property',
  31: 'Audit removal: Incompatible with Terms',
  32: 'Audit removal: third party rights',
  34: 'Removal: Incompatible with Terms',
  35: 'Removal: 3rd party rights claim',
  36: 'Metadata Issues',
  37: 'Missing Generative AI Flag',
  39: 'Non-compliant Image',
  40: 'Non-compliant Image',
};

export const buildHistoryUrl = (id: string) =>
  `${PORTAL_URLS.portal}/en/content/${encodeURIComponent(id)}/history`;

/** In the order of the ids. The page must stand on the portal. */
export function fetchAdobeContentHistories(
  page: Page,
  ids: readonly string[],
  concurrency: number,
): Promise<LookupAnswer[]> {
  const headers = { 'X-Requested-With': 'XMLHttpRequest', Accept: 'application/json' };
  return lookUpEach(
    page,
    ids.map((id) => ({ url: buildHistoryUrl(id), headers })),
    { concurrency },
  );
}

/** Status 0 is a lost session: the portal redirects such a request to another site, and the browser rejects it. */
export function classifyAdobeHistory(answer: LookupAnswer): AdobeHistoryOutcome {
  if (answer.status === 0 || isSignedOutAnswer(answer)) return { kind: 'login' };
  const kind = STATES.get(Number(historyOf(answer)?.status)) ?? 'unknown';
  return kind === 'rejected' ? { kind, reason: causeReasonOf(answer) } : { kind };
}

/** Whatever state the answer tells. */
export function causeReasonOf(answer: LookupAnswer): string | undefined {
  return adobeCauseReason(historyOf(answer)?.cause);
}

function adobeCauseReason(cause: unknown): string | undefined {
  const code = Number(cause);
  return Number.isFinite(code) && code > 0 ? (ADOBE_CAUSE_MAP[code] ?? `Unknown (cause=${code})`) : undefined;
}

/** Adobe tells no day of review, so a rejection carries the moment at which we learnt of it. */
export function adobeDateChecked(): string {
  return new Date().toISOString().slice(0, 19).replace('T', ' ');
}

function historyOf({ status, text }: LookupAnswer): Record<string, unknown> | undefined {
  return status < 400 ? parseRecord(text) : undefined;
}
