/* What the portal's answers say. Whatever is not clearly understood is "unknown" or "denied", never a success. */
import { isRecord, parseRecord } from '../../../../../common/json';

/** A full moderation queue or the periodic limit: the answer does not tell which. */
export const ADOBE_CODE_SUBMISSION_LIMIT = 116;
export const ADOBE_CODE_PAYMENT_PROVIDER = 115;

const BODY_EXCERPT = 300;

export interface AdobeResponse {
  status: number;
  text: string;
}

export type WriteStation = 'save' | 'submit';

type AdobeWriteVerdict =
  | { kind: 'session-lost' }
  | { kind: 'ok'; successIds: number[] }
  | { kind: 'partial'; successIds: number[]; errorIds: number[] }
  | { kind: 'limit' | 'payment'; code: number; message: string }
  | { kind: 'unknown'; code: number | null; message: string };

/** `canSubmitAssetsToModeration` is never read: the portal sets it on a refusal too. */
export function classifyAdobeWriteResponse(
  { status, text }: AdobeResponse,
  station: WriteStation,
): AdobeWriteVerdict {
  if (status === 401) return { kind: 'session-lost' };
  const body = parseRecord(text);
  const excerpt = excerptOf(text);
  if (isSuccess(status)) {
    const [successIds, errorIds] = [readIds(body?.successIds), readIds(body?.errorIds)];
    // A sign-in wall comes with status 200 as well.
    if (!successIds || !errorIds) {
      const message = `Adobe ${station} returned HTTP ${status} with a body carrying no id lists: ${excerpt}`;
      return { kind: 'unknown', code: null, message };
    }
    return errorIds.length > 0 ? { kind: 'partial', successIds, errorIds } : { kind: 'ok', successIds };
  }
  const code = typeof body?.code === 'number' ? body.code : null;
  const said = typeof body?.message === 'string' ? body.message : '';
  if (code === ADOBE_CODE_SUBMISSION_LIMIT) return { kind: 'limit', code, message: said };
  if (code === ADOBE_CODE_PAYMENT_PROVIDER) return { kind: 'payment', code, message: said };
  const message = `Adobe ${station} failed with HTTP ${status}${code === null ? '' : ` (code ${code})`}. Body: ${excerpt}`;
  return { kind: 'unknown', code, message };
}

export type Denied = { kind: 'denied'; reason: string };

export function classifyAdobeClearanceResponse({
  status,
  text,
}: AdobeResponse): { kind: 'cleared' } | Denied {
  const denied = (reason: string): Denied => ({ kind: 'denied', reason });
  if (!isSuccess(status)) return denied(`clearance check answered HTTP ${status}`);
  const body = parseRecord(text);
  if (!body) return denied('clearance response was not a readable JSON object');
  if (body.questionUuid !== undefined && body.questionUuid !== null)
    return denied('a verification challenge is pending (questionUuid present)');
  if (body.allowed === true) return { kind: 'cleared' };
  const allowed = JSON.stringify(body.allowed) ?? 'false';
  return denied(`clearance response did not report allowed:true (allowed=${allowed})`);
}

export type Deleted = { kind: 'done'; deletedIds: number[]; failedIds: number[] };

export function classifyAdobeDeleteResponse({
  status,
  text,
}: AdobeResponse): Deleted | { kind: 'session-lost' } | { kind: 'unknown'; message: string } {
  if (status === 401) return { kind: 'session-lost' };
  const body = parseRecord(text);
  const excerpt = excerptOf(text);
  if (!isSuccess(status)) {
    const said = typeof body?.message === 'string' ? body.message : excerpt;
    return { kind: 'unknown', message: `Adobe refused the deletion (HTTP ${status}): ${said}` };
  }
  const deletedIds = readIds(body?.successIds);
  if (deletedIds) return { kind: 'done', deletedIds, failedIds: readIds(body?.errorIds) ?? [] };
  const message = `Adobe answered the deletion with HTTP ${status} but no id list: ${excerpt}`;
  return { kind: 'unknown', message };
}

export interface AdobeListBody extends Record<string, unknown> {
  content: unknown[];
  contentMeta: Record<string, unknown> & { contentPages: number };
}

type ShapeError = { kind: 'shape-error'; message: string };

/** An empty list passes; what is no list at all must never be taken for one. */
export function assertAdobeListShape(
  body: unknown,
  label: string,
): { kind: 'ok'; body: AdobeListBody } | ShapeError {
  const broken = (detail: string): ShapeError => ({
    kind: 'shape-error',
    message: `Adobe ${label}: unexpected response shape — ${detail}`,
  });
  if (!isRecord(body)) return broken('body is not a JSON object');
  if (!Array.isArray(body.content)) return broken('`content` is missing or not an array');
  if (!isRecord(body.contentMeta)) return broken('`contentMeta` is missing');
  if (typeof body.contentMeta.contentPages !== 'number')
    return broken('`contentMeta.contentPages` is missing or not a number');
  return { kind: 'ok', body: body as AdobeListBody };
}

function excerptOf(text: string): string {
  return /^\s*</.test(text) ? 'a web page' : text.slice(0, BODY_EXCERPT);
}

export function isSuccess(status: number): boolean {
  return status >= 200 && status <= 299;
}

/** Null, not an empty list, when the answer says nothing of single files. */
function readIds(value: unknown): number[] | null {
  if (!Array.isArray(value)) return null;
  return value.map((id) => (typeof id === 'string' && id.trim() ? Number(id) : id)).filter(Number.isFinite);
}
