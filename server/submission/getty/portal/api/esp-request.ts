/* Requests that the server sends itself, on the cookies of the run's browser. No cookie value reaches a log. */
import type { Page } from 'puppeteer-core';
import { AGENCIES } from '../../../../../common/agencies/agencies';
import { httpRequest } from '../../../../lib/http-client';
import { readLiveCookies } from '../../../browser/cookies';
import { readJson } from '../../../browser/portal-request';
import { logAs } from '../log';
import { assertNotSignedOut, ESP_HOST } from '../urls';

/** All that a request from the server needs. */
export interface EspAccess {
  cookie: string;
  signal?: AbortSignal;
}

interface EspAnswer {
  status: number;
  json(): unknown;
}

const log = logAs('getty-s3');

async function extractEspCookie(page: Page): Promise<string> {
  const all = await readLiveCookies(page);
  const kept = all.filter(({ domain }) => AGENCIES.getty.cookieDomains.some((own) => domain.includes(own)));
  log(`extractEspCookie: ${all.length} total cookies, ${kept.length} ESP/istock cookies`);
  if (kept.length === 0) throw new Error('No ESP session cookie found');
  log(`ESP cookie names: ${kept.map(({ name }) => name).join(', ')}`);
  return kept.map(({ name, value }) => `${name}=${value}`).join('; ');
}

export async function accessOf(page: Page, signal?: AbortSignal): Promise<EspAccess> {
  return { cookie: await extractEspCookie(page), signal };
}

/** A refusal is thrown with the portal's whole answer, which holds its reasons. */
export async function espFetch(
  path: string,
  { cookie, signal }: EspAccess,
  method: 'GET' | 'POST' | 'PUT' | 'DELETE' = 'GET',
  body?: object,
): Promise<EspAnswer> {
  const answer = await httpRequest(ESP_HOST + path, {
    method,
    headers: { Cookie: cookie, 'Content-Type': 'application/json', Accept: 'application/json' },
    body: body && JSON.stringify(body),
    signal,
  });
  const text = await answer.text();
  if (!answer.ok) {
    log(`ESP API error: ${method} ${path} → ${answer.status} ${text.slice(0, 300)}`);
    throw new Error(`${method} ${path} → ${answer.status} ${text}`);
  }
  assertNotSignedOut(answer.url);
  return { status: answer.status, json: () => readJson(text, AGENCIES.getty.name) };
}

/** Creates something on the portal, and gives its id. */
export async function espCreate(path: string, access: EspAccess, body: object): Promise<string> {
  const created = (await espFetch(path, access, 'POST', body)).json() as { id?: unknown } | null;
  const id = String(created?.id ?? '');
  if (!id) throw new Error(`POST ${path} → the answer holds no id`);
  return id;
}
