/* Requests to a portal in the user's name. What an answer means, a lost session above all, is the agency's to say. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../lib/error-text';
import { HttpFailure, httpRequest } from '../../lib/http-client';
import { within } from '../../lib/waits';
import { loadCookieString } from './cookies';

/** For the portals' pages that are read from the server, on the cookies of the user's own Chrome. */
export const SERVER_USER_AGENT =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36';

export interface MultipartField {
  name: string;
  value?: string;
  file?: { text: string; type: string; filename: string };
}

export interface PortalRequest {
  url: string;
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  headers?: Record<string, string>;
  /** Of `body`, `form` and `multipart` the first that is given is sent. */
  body?: string;
  form?: [name: string, value: string][];
  multipart?: MultipartField[];
  /** For the whole exchange. No limit unless given. */
  timeoutMs?: number;
}

/** Redirects are followed: a sign-in page answers 200, and only `redirected` and `finalUrl` give it away. */
export interface PortalAnswer {
  url: string;
  /** 0 when the browser got no answer that the page may see: the network, or a redirect to another site. */
  status: number;
  redirected: boolean;
  finalUrl: string;
  /** By their names in lower case. */
  headers: Record<string, string>;
  text: string;
  /** Only with status 0. */
  error?: string;
}

/**
 * From inside the page, which must stand on the portal for its cookies to go along. Every status is an answer. A
 * stop, a time-out and a page that went away throw `HttpFailure`, so that none is taken for a lost session.
 */
export async function requestFromPage(
  page: Page,
  request: PortalRequest,
  signal?: AbortSignal,
): Promise<PortalAnswer> {
  if (signal?.aborted) throw new HttpFailure('stopped', false, 'The request was stopped');
  const { timeoutMs = Infinity } = request;
  // Bounded here as well as in the page, whose timers stand still when it is frozen.
  const waited = await within(timeoutMs, page.evaluate(fetchInPage, request), signal).catch(
    (error: unknown) => {
      throw new HttpFailure('unreachable', true, errorText(error), error);
    },
  );
  if (waited.outcome === 'stopped') throw new HttpFailure('stopped', true, 'The request was stopped');
  if (waited.outcome === 'done' && waited.value !== 'timeout') return waited.value;
  throw new HttpFailure('timeout', true, `No complete answer within ${timeoutMs} ms`);
}

/** All at once; the answers come in the order of the requests. */
export function requestAllFromPage(page: Page, requests: readonly PortalRequest[]): Promise<PortalAnswer[]> {
  return Promise.all(requests.map((request) => requestFromPage(page, request)));
}

export function isOk({ status }: { status: number }): boolean {
  return status >= 200 && status < 300;
}

/** For a portal at which status 0 means nothing but a failed request. */
export function assertAnswered(answer: PortalAnswer): PortalAnswer {
  if (answer.status === 0) throw new HttpFailure('unreachable', true, answer.error ?? 'No answer');
  return answer;
}

/**
 * Without Chrome and without the profile's lock, on the cookies that were last saved. Sends no header but the
 * cookies and those given. Throws `HttpFailure` when no answer comes.
 */
export async function requestFromServer(
  { profile, cookieDomain }: { profile: string; cookieDomain: string },
  { url, headers, ...request }: Omit<PortalRequest, 'form' | 'multipart'>,
): Promise<PortalAnswer> {
  const cookie = loadCookieString(profile, cookieDomain);
  const answer = await httpRequest(url, {
    ...request,
    headers: { ...(cookie && { cookie }), ...headers },
  });
  const named = Object.entries(answer.headers).filter(([name]) => name !== 'set-cookie');
  return {
    url,
    status: answer.status,
    redirected: answer.url !== new URL(url).href,
    finalUrl: answer.url,
    headers: Object.fromEntries(named.map(([name, value]) => [name, [value].flat().join(', ')])),
    text: await answer.text(),
  };
}

async function fetchInPage(request: PortalRequest): Promise<PortalAnswer | 'timeout'> {
  const { url, method, form, multipart, timeoutMs } = request;
  const headers = new Headers(request.headers);
  let body: string | FormData | undefined = request.body;
  if (body === undefined && form) {
    body = new URLSearchParams(form).toString();
    headers.set('Content-Type', 'application/x-www-form-urlencoded; charset=UTF-8');
  } else if (body === undefined && multipart) {
    body = new FormData();
    for (const { name, value = '', file } of multipart) {
      if (file) body.append(name, new Blob([file.text], { type: file.type }), file.filename);
      else body.append(name, value);
    }
  }
  const signal = timeoutMs ? AbortSignal.timeout(timeoutMs) : undefined;
  try {
    const response = await fetch(url, { method, headers, body, signal, credentials: 'include' });
    const { status, redirected, url: finalUrl } = response;
    const text = await response.text();
    return { url, status, redirected, finalUrl, headers: Object.fromEntries(response.headers), text };
  } catch (error) {
    if (signal?.aborted) return 'timeout';
    return { url, status: 0, redirected: false, finalUrl: url, headers: {}, text: '', error: String(error) };
  }
}
