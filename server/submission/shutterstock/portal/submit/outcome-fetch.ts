import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import { isLoginPage } from '../../../browser/login-page';
import { requestFromPage } from '../../../browser/portal-request';
import { recordAgencyReply } from '../../../recorder/recorder';
import type { MediaType } from '../media';
import { shutterstockOutcomeVariant } from '../recording-step';
import { jsonAnswerOf } from '../requests';
import {
  buildOutcomeUrl,
  type ListStatus,
  OUTCOME_PER_PAGE,
  type OutcomePage,
  parseOutcomePage,
  READ_ORDER,
  type Resolution,
  resolveTargets,
} from './outcome';

const DEFAULT_MAX_POLLS = 3;
const POLL_INTERVAL_MS = 10_000;
export const SESSION_LOST = 'Shutterstock session lost (login required)';

/** Never means that the files are absent. */
type Unavailable = { kind: 'unavailable'; reason: string };

export type PageRead = (
  mediaType: MediaType,
  status: ListStatus,
  page: number,
) => Promise<OutcomePage | Unavailable>;

export type SubmitOutcome = ({ kind: 'ok' } | Unavailable) & {
  resolved: Map<string, Resolution>;
  reads: number;
};

interface OutcomeOptions {
  mediaType: MediaType;
  targets: readonly string[];
  /** The only names worth waiting for. */
  acceptedTargets: readonly string[];
  /** By the portal's clock, and before the first click: a later instant would hide the very records looked for. */
  batchStartedAt: string;
  read: PageRead;
  /** Such an id is an earlier submit's. A verdict on a namesake makes its record look as fresh as ours. */
  isStoredId?(mediaId: string): boolean;
  maxPolls?: number;
  sleep?(ms: number): Promise<unknown>;
  signal?: AbortSignal;
  log?(line: string): void;
}

export function makePageRead(page: Page): PageRead {
  return async (mediaType, listStatus, number) => {
    // From there the request would go to the sign-in site.
    if (isLoginPage(page.url())) return unavailable(SESSION_LOST);
    const url = buildOutcomeUrl(mediaType, listStatus, number);
    const answer = await requestFromPage(page, { url });
    if (answer.status === 0) return unavailable('no response from the portal');
    recordAgencyReply({
      agency: 'shutterstock',
      step: 'submit-outcome',
      variant: shutterstockOutcomeVariant(mediaType, listStatus),
      method: 'GET',
      url,
      status: answer.status,
      finalUrl: answer.finalUrl,
      body: answer.text,
    });
    const list = jsonAnswerOf(answer, 'outcome read');
    if (list.kind === 'login') return unavailable(SESSION_LOST);
    if (list.kind === 'error') return unavailable(list.message);
    const parsed = parseOutcomePage(list.json, number === 1);
    return parsed.kind === 'ok' ? parsed : unavailable(parsed.message);
  };
}

/** Never throws: an id that was proven stays proven, whatever becomes of a later read. */
export async function resolveSubmitOutcome(options: OutcomeOptions): Promise<SubmitOutcome> {
  const { mediaType, targets, acceptedTargets, batchStartedAt, read, isStoredId, signal, log } = options;
  const { maxPolls = DEFAULT_MAX_POLLS, sleep: pause = sleep } = options;
  const resolved = new Map<string, Resolution>();
  const without = (names: readonly string[]) => names.filter((name) => !resolved.has(name));
  let reads = 0;

  async function walk(status: ListStatus): Promise<Unavailable | undefined> {
    for (let number = 1, seen = 0; !signal?.aborted; number += 1) {
      const page = await read(mediaType, status, number).catch((error) => unavailable(errorText(error)));
      reads += 1;
      if (page.kind === 'unavailable') {
        log?.(`outcome read ${status} page ${number} unavailable: ${page.reason}`);
        return page;
      }
      const records = page.records.filter(({ mediaId }) => !isStoredId?.(mediaId));
      for (const [name, record] of resolveTargets(without(targets), records, batchStartedAt)) {
        resolved.set(name, record);
      }
      seen += page.rawCount;
      // The list changes while it is walked, so its count alone could keep us here for ever.
      if (page.rawCount === 0 || without(targets).length === 0) return;
      if (page.totalCount <= OUTCOME_PER_PAGE || seen >= page.totalCount) return;
    }
  }

  for (let pass = 1; pass <= maxPolls && !signal?.aborted; pass += 1) {
    for (const status of READ_ORDER) {
      const failure = without(targets).length > 0 ? await walk(status) : undefined;
      if (failure) return { ...failure, resolved, reads };
    }
    const awaited = without(acceptedTargets).length;
    if (awaited === 0 || pass === maxPolls || signal?.aborted) break;
    const seconds = POLL_INTERVAL_MS / 1000;
    log?.(`outcome: ${awaited} accepted target(s) not published yet — re-reading in ${seconds}s`);
    await pause(POLL_INTERVAL_MS);
  }
  log?.(`outcome: ${resolved.size}/${targets.length} target(s) carry a media id after ${reads} read(s)`);
  return { kind: 'ok', resolved, reads };
}

function unavailable(reason: string): Unavailable {
  return { kind: 'unavailable', reason };
}
