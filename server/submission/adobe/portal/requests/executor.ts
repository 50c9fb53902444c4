import type { Page } from 'puppeteer-core';
import { buildCaptchaClearanceUrl } from './addresses';
import { classifyAdobeClearanceResponse, type Denied } from './answers';
import {
  ABORTED,
  type Aborted,
  type AdobeRequestOutcome,
  adobeApiGet,
  adobeApiWrite,
  type RequestOptions,
} from './request';

export type AdobeClearanceVerdict = { kind: 'cleared' } | Denied | Aborted;

/**
 * The requests of one chunk. None leaves before the portal has said that no human check is pending; it is asked
 * for every chunk, since it may raise one in the middle of a run.
 */
export interface AdobeBatchExecutor {
  ensureCleared(): Promise<AdobeClearanceVerdict>;
  get(url: string): Promise<AdobeRequestOutcome>;
  post(url: string, body: unknown): Promise<AdobeRequestOutcome>;
  del(url: string, body: unknown): Promise<AdobeRequestOutcome>;
}

export function createAdobeBatchExecutor(page: Page, options: RequestOptions = {}): AdobeBatchExecutor {
  let verdict: Promise<AdobeClearanceVerdict> | undefined;

  async function ensureCleared(): Promise<AdobeClearanceVerdict> {
    if (options.signal?.aborted) return ABORTED;
    verdict ??= checkAdobeClearance(page, options);
    return verdict;
  }

  async function gated(request: () => Promise<AdobeRequestOutcome>): Promise<AdobeRequestOutcome> {
    const clearance = await ensureCleared();
    return clearance.kind === 'cleared' ? request() : clearance;
  }

  return {
    ensureCleared,
    get: (url) => gated(() => adobeApiGet(page, url, options)),
    post: (url, body) => gated(() => adobeApiWrite(page, url, body, 'POST', options)),
    del: (url, body) => gated(() => adobeApiWrite(page, url, body, 'DELETE', options)),
  };
}

async function checkAdobeClearance(page: Page, options: RequestOptions): Promise<AdobeClearanceVerdict> {
  const outcome = await adobeApiGet(page, buildCaptchaClearanceUrl(), options);
  switch (outcome.kind) {
    case 'ok':
      return classifyAdobeClearanceResponse(outcome.response);
    case 'session-lost':
      return { kind: 'denied', reason: 'clearance check answered HTTP 401' };
    case 'failed':
      return { kind: 'denied', reason: `clearance check could not be made: ${outcome.message}` };
    default:
      return outcome;
  }
}
