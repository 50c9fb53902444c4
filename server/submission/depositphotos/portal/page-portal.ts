/* The one way to the website's pages: requests from inside the signed-in page, and how their answers are judged. */
import type { Page } from 'puppeteer-core';
import { AGENCIES } from '../../../../common/agencies/agencies';
import { parseJson } from '../../../../common/json';
import { errorText } from '../../../lib/error-text';
import { assertAnswered, type MultipartField, requestFromPage } from '../../browser/portal-request';
import { log } from '../log';

export const DEPOSITPHOTOS_ORIGIN = AGENCIES.depositphotos.website;
const DEPOSITPHOTOS_REQUEST_TIMEOUT_MS = 30_000;

export interface PortalRequest {
  method: 'GET' | 'POST';
  /** With its query. */
  path: string;
  /** False asks as a page load does. */
  xhr?: boolean;
  form?: [name: string, value: string][];
  multipart?: MultipartField[];
}

export interface PortalResponse {
  status: number;
  /** After all redirects. */
  url: string;
  contentType: string;
  text: string;
}

/** Every status is an answer. Throws `DepositphotosReadError` when none comes. */
export type Portal = (request: PortalRequest) => Promise<PortalResponse>;

/** The only error on which anybody logs in again. */
export class DepositphotosLoggedOutError extends Error {
  override name = 'DepositphotosLoggedOutError';
  constructor(what: string) {
    super(`Depositphotos is logged out (${what})`);
  }
}

export class DepositphotosReadError extends Error {
  override name = 'DepositphotosReadError';
}

export class DepositphotosListChangingError extends DepositphotosReadError {
  override name = 'DepositphotosListChangingError';
}

/** The page is asked for anew for each request: a login swaps the browser. */
export function createPagePortal(pageNow: () => Page): Portal {
  return async (request) => {
    const what = `${request.method} ${request.path}`;
    try {
      const response = await askPage(pageNow(), request);
      log().debug(`${what} → ${response.status}`);
      return response;
    } catch (error) {
      const text = `${what} failed: ${errorText(error)}`;
      log().warn(text);
      throw new DepositphotosReadError(text);
    }
  };
}

export async function askPage(
  page: Page,
  { path, xhr = true, ...request }: PortalRequest,
  signal?: AbortSignal,
): Promise<PortalResponse> {
  const sent = {
    ...request,
    url: DEPOSITPHOTOS_ORIGIN + path,
    headers: xhr ? { 'X-Requested-With': 'XMLHttpRequest' } : undefined,
    timeoutMs: DEPOSITPHOTOS_REQUEST_TIMEOUT_MS,
  };
  const { status, finalUrl, headers, text } = assertAnswered(await requestFromPage(page, sent, signal));
  return { status, url: finalUrl, contentType: headers['content-type'] ?? '', text };
}

function isLoggedOutResponse({ url, text }: PortalResponse): boolean {
  return url.includes('/login.html') || /<title\b[^>]*>\s*Log In \| DepositPhotos\s*<\/title>/i.test(text);
}

export function assertLoggedIn(response: PortalResponse, what: string): void {
  if (isLoggedOutResponse(response)) throw new DepositphotosLoggedOutError(what);
}

export function expectJson(response: PortalResponse): Record<string, unknown> {
  const { status, text } = response;
  const kind = response.contentType || 'no content type';
  assertLoggedIn(response, `HTTP ${status}`);
  if (status < 200 || status > 299) throw new DepositphotosReadError(`HTTP ${status} (${kind})`);
  const value = parseJson(text);
  if (value === undefined) throw new DepositphotosReadError(`not JSON (HTTP ${status}, ${kind})`);
  if (typeof value !== 'object' || !value)
    throw new DepositphotosReadError(`unexpected answer (HTTP ${status})`);
  return value as Record<string, unknown>;
}

/** The website sends numbers as texts too. NaN for anything else: `Number(null)` would be an empty list's total. */
export function numberOf(value: unknown): number {
  return typeof value === 'number' || (typeof value === 'string' && value.trim())
    ? Number(value)
    : Number.NaN;
}
