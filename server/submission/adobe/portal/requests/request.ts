/* One request from inside the signed-in page. Nothing here throws: whatever happens on the way is an outcome. */
import type { Page } from 'puppeteer-core';
import { isRecord } from '../../../../../common/json';
import { errorText } from '../../../../lib/error-text';
import { HttpFailure } from '../../../../lib/http-client';
import { assertAnswered, requestFromPage } from '../../../browser/portal-request';
import { recordAgencyReply } from '../../../recorder/recorder';
import { hasMovedOn, openUploadsPage } from '../page/uploads-page';
import { PORTAL_URLS } from '../urls';
import { buildAdobeGetHeaders, buildAdobePostHeaders, extractCsrfToken } from './addresses';
import {
  ADOBE_CODE_PAYMENT_PROVIDER,
  ADOBE_CODE_SUBMISSION_LIMIT,
  type AdobeResponse,
  type Denied,
} from './answers';
import { logApi } from './log';

const ADOBE_REQUEST_TIMEOUT_MS = 60_000;

export const ABORTED = { kind: 'aborted' } as const;
export type Aborted = typeof ABORTED;

export type AdobeReadFailure =
  Aborted | Denied | { kind: 'session-lost' } | { kind: 'failed'; message: string };

/** Every status but 401 is "ok" here: what it means is the reader's to say. */
export type AdobeRequestOutcome = { kind: 'ok'; response: AdobeResponse } | AdobeReadFailure;

export interface RequestOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}

interface AdobeRequest {
  url: string;
  method: 'GET' | 'POST' | 'DELETE';
  headers: Record<string, string>;
  body?: string;
}

export function adobeApiGet(page: Page, url: string, options?: RequestOptions): Promise<AdobeRequestOutcome> {
  return issueRequest(page, { url, method: 'GET', headers: buildAdobeGetHeaders() }, options);
}

export async function adobeApiWrite(
  page: Page,
  url: string,
  body: unknown,
  method: 'POST' | 'DELETE',
  options?: RequestOptions,
): Promise<AdobeRequestOutcome> {
  const read = await fetchAdobeCsrfToken(page, options);
  if (read.kind !== 'ok') return read;
  const headers = buildAdobePostHeaders(read.token);
  return issueRequest(page, { url, method, headers, body: JSON.stringify(body) }, options);
}

export function describeAdobeReadFailure(failure: AdobeReadFailure): string {
  if (failure.kind === 'denied') return failure.reason;
  return failure.kind === 'failed' ? failure.message : failure.kind;
}

/** Only the page as it is served holds the token: the portal's script removes it once it has started. */
async function fetchAdobeCsrfToken(
  page: Page,
  options?: RequestOptions,
): Promise<{ kind: 'ok'; token: string } | AdobeReadFailure> {
  const headers = { Accept: 'text/html' };
  const outcome = await issueRequest(page, { url: PORTAL_URLS.uploads, method: 'GET', headers }, options);
  if (outcome.kind !== 'ok') return outcome;
  const token = extractCsrfToken(outcome.response.text);
  if (token) return { kind: 'ok', token };
  return { kind: 'failed', message: 'Adobe CSRF token not found in the served page HTML' };
}

async function issueRequest(
  page: Page,
  request: AdobeRequest,
  { signal, timeoutMs = ADOBE_REQUEST_TIMEOUT_MS }: RequestOptions = {},
): Promise<AdobeRequestOutcome> {
  if (signal?.aborted) return ABORTED;
  const what = `${request.method} ${request.url}`;
  const start = Date.now();
  const send = () => requestFromPage(page, { ...request, timeoutMs }, signal);
  try {
    const answer = await send().catch(async (error) => {
      // A write that was broken off may have arrived.
      if (request.method !== 'GET' || !hasMovedOn(page, error)) throw error;
      await openUploadsPage(page);
      return send();
    });
    const { status, text } = assertAnswered(answer);
    logApi(`${what} → status=${status} len=${text.length}`);
    recordAdobeApiReply(request, { status, text });
    return status === 401 ? { kind: 'session-lost' } : { kind: 'ok', response: { status, text } };
  } catch (error) {
    // A stop closes the browser, so the error can be anything. As a failure it would lead to the page path.
    if (signal?.aborted) {
      logApi(`${what} → abandoned: the run was stopped`);
      return ABORTED;
    }
    const isLate = error instanceof HttpFailure && error.reason === 'timeout';
    const message = isLate
      ? `Adobe API request timed out after ${Date.now() - start} ms: ${what} (deadline ${timeoutMs} ms)`
      : errorText(error);
    logApi(isLate ? message : `${what} → rejected: ${message}`);
    return { kind: 'failed', message };
  }
}

function recordAdobeApiReply({ method, url, headers }: AdobeRequest, { status, text }: AdobeResponse): void {
  // The read of the token has the path of the pending list, but is a page.
  if (!('X-Requested-With' in headers)) return;
  recordAgencyReply({ agency: 'adobe', step: adobeRecordingStep, method, url, status, body: text });
}

export function adobeRecordingStep(reply: { method: string; path: string; json?: unknown }): string | null {
  const route = `${reply.method} ${reply.path}`;
  if (route === 'GET /en/uploads') return 'uploads-list';
  if (route === 'GET /en/uploads/review') return 'review-list';
  const isSubmit = route === 'POST /en/content/submit';
  if (!isSubmit && route !== 'POST /en/indexation/save') return null;
  const code = isRecord(reply.json) && reply.json.code;
  if (code === ADOBE_CODE_SUBMISSION_LIMIT) return 'limit-refused';
  if (code === ADOBE_CODE_PAYMENT_PROVIDER) return 'payment-refused';
  return isSubmit ? 'submit-result' : null;
}
