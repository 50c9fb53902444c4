import i18next from 'i18next';
import { type ApiErrorDetails, FILE_LEFT_CODE, LEFT_OUT_HEADER } from '../../../common/api-error';
import { isRecord, MAX_BODY_BYTES } from '../../../common/json';
import { notify } from '../shell/toast';
import type { Translate } from '../text/i18n';
import { ALL_FOLDER_CONTENTS } from './queries';
import { pageQueryClient } from './query-client';
import { fetchSignedIn } from './sign-in';

/** What came back from the server. `body` is null when the answer was not JSON. */
export interface Answer<Body = unknown> {
  ok: boolean;
  status: number;
  body: Body | null;
}

export interface CallOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Sent as JSON. */
  body?: unknown;
  signal?: AbortSignal;
  /** For the last words of a page that goes away: they arrive after it is gone. */
  keepalive?: boolean;
}

/** Asks a route of the server and leaves the answer unread, for those that are streams. */
export function sendRequest(
  path: string,
  { method = 'GET', body, signal, keepalive }: CallOptions = {},
): Promise<Response> {
  return fetchSignedIn(path, {
    method,
    // The browser would write each answer to its disk, and pages ask every second.
    cache: 'no-store',
    ...(body !== undefined && {
      headers: { 'Content-Type': 'application/json' },
      body: textOf(body),
    }),
    ...(signal && { signal }),
    ...(keepalive && { keepalive }),
  });
}

/** For tens of thousands of files there may be no room for their numbers: then their paths alone count. */
function textOf(body: unknown): string {
  const text = JSON.stringify(body);
  const isTooLarge = isRecord(body) && body.numbers && new Blob([text]).size > MAX_BODY_BYTES;
  return isTooLarge ? JSON.stringify({ ...body, numbers: undefined }) : text;
}

/** Asks a route of the server. A refusal is an answer; only an unreachable server or an abort rejects. */
export async function callServer<Body = unknown>(
  path: string,
  options: CallOptions = {},
): Promise<Answer<Body>> {
  const response = await sendRequest(path, options);
  const answer = { ok: response.ok, status: response.status, body: await jsonOf<Body>(response) };
  const leftOut = answer.ok && response.headers.get(LEFT_OUT_HEADER);
  if (leftOut) tellLeftOut(leftOut.split(', ').map(decodeURIComponent));
  // A page that the server's news do not reach would offer the file that has left once more.
  if (leftOut || (!answer.ok && refusalIn(answer.body).code === FILE_LEFT_CODE)) {
    void pageQueryClient()?.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS });
  }
  return answer;
}

/** The names in the notice that is on screen. One press may send many requests, each with some of its files. */
const namesLeftOut = new Set<string>();

/** At the edge, since a question of the same press may come next. */
function tellLeftOut(names: readonly string[]): void {
  for (const name of names) namesLeftOut.add(name);
  notify.warning(i18next.t('errors:files.leftOut', { names: [...namesLeftOut].join(', ') }), {
    id: 'left-out',
    duration: Number.POSITIVE_INFINITY,
    position: 'bottom-center',
    onDismiss: () => namesLeftOut.clear(),
  });
}

/** A refusal as an error that `describeServerError` can word. */
export class ServerError extends Error {
  readonly status: number;
  readonly code?: string;
  readonly details: ApiErrorDetails;

  constructor({ status, body }: Answer, fallbackMessage: string) {
    const { code, message, ...details } = refusalIn(body);
    super(typeof message === 'string' ? message : fallbackMessage);
    this.name = 'ServerError';
    this.status = status;
    if (typeof code === 'string') this.code = code;
    this.details = details;
  }

  get params(): ApiErrorDetails['params'] {
    return this.details.params;
  }
}

/** The body of a successful answer; anything else throws a `ServerError`. */
export async function fetchJson<Body>(path: string, options: CallOptions = {}): Promise<Body> {
  const answer = await callServer<Body>(path, options);
  if (!answer.ok || answer.body === null) throw new ServerError(answer, `HTTP ${answer.status}`);
  return answer.body;
}

/** Words whatever a server call failed with: an error body, an error that was thrown, a plain text. */
export function describeServerError(error: unknown, t: Translate): string {
  if (typeof error === 'string') return error;
  // What `fetch` throws when nobody answers; each browser words it in its own way.
  if (error instanceof TypeError) return t('errors:generic.brokenOff');
  if (isRecord(error)) {
    const { code, message, params } = error;
    if (typeof code === 'string') {
      const values = isRecord(params) ? params : {};
      const reason = typeof message === 'string' ? message : code;
      const text = t(`errors:${code}`, { ...values, defaultValue: reason });
      // A full disk, a write-protected file or a damaged library is what the user has to know.
      return SYSTEM_ERROR.test(reason) && text !== reason ? `${text} (${reason})` : text;
    }
    if (error.error !== undefined) return describeServerError(error.error, t);
    if (typeof message === 'string') return message;
  }
  return t('common:error.unknown');
}

/** As in "ENOSPC: no space left on device, write", and what the database says of a full disk, the server of a damaged library. */
const SYSTEM_ERROR = /^E[A-Z]+: |^database or disk is full|^Corvalo's library is damaged/;

async function jsonOf<Body>(response: Response): Promise<Body | null> {
  try {
    return (await response.json()) as Body;
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') throw error;
    return null;
  }
}

interface Refusal extends ApiErrorDetails {
  code?: unknown;
  message?: unknown;
}

function refusalIn(body: unknown): Refusal {
  if (!isRecord(body)) return {};
  if (typeof body.error === 'string') return { message: body.error };
  return isRecord(body.error) ? body.error : body;
}

/** The failure's own words, untranslated. */
export const errorMessageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
