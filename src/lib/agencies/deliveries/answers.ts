import { FTP_DEST_PASSWORD_PREFIX } from '../../../../common/settings-defaults';
import { type Answer, type CallOptions, callServer, ServerError } from '../../client/api';
import { unlockCredentials } from '../../settings/credentials';
import type { Translate } from '../../text/i18n';

/** The answer of a route, or why there is none. A server that was not reached has the code "network". */
export type Outcome<Body> = { ok: true; body: Body } | { ok: false; error: ServerError };

/** Never rejects. A success without `isWhole` counts as a refusal; `wordStatus` words one that says nothing itself. */
export async function requestJson<Body>(
  path: string,
  options: CallOptions,
  isWhole: (body: Body) => boolean,
  wordStatus: (status: number) => string,
): Promise<Outcome<Body>> {
  const answer = await callServer<Body>(path, options).catch(unreached);
  const { ok, status } = answer;
  const body = answer.body as Body | null;
  if (ok && body !== null && isWhole(body)) return { ok, body };
  return { ok: false, error: new ServerError(answer, wordStatus(status)) };
}

/** For what needs the destination's password, when the user asks for it. */
export async function withPassword<Body>(
  id: string,
  ask: () => Promise<Outcome<Body>>,
): Promise<Outcome<Body>> {
  const refusal = await unlockCredentials([FTP_DEST_PASSWORD_PREFIX + id]);
  if (!refusal) return ask();
  return { ok: false, error: new ServerError({ ok: false, status: 0, body: null }, refusal) };
}

export const serverAnswered = (t: Translate) => (status: number) =>
  t('operate:ftpDestinations.serverAnswered', { status });

export const httpStatus = (status: number) => `HTTP ${status}`;

function unreached(error: unknown): Answer {
  const message = (error instanceof Error && error.message) || 'Unknown error';
  return { ok: false, status: 0, body: { error: { code: 'network', message } } };
}
