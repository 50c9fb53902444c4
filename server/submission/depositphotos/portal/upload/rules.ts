/* What the website's upload endpoint takes, how long a file may need, and what its answer means. */
import { extname } from 'node:path';
import { parseRecord } from '../../../../../common/json';
import { UNFINISHED_TEXT } from '../../../transfer/unfinished-files';
import { STOPPED_REASON } from '../../events';

export const DEPOSITPHOTOS_PORTAL_CONCURRENCY = 20;
export const DEPOSITPHOTOS_PORTAL_MAX_CONSECUTIVE_FAILURES = 3;
export const DEPOSITPHOTOS_PORTAL_PHOTO_MAX_BYTES = 2 ** 29;
export const DEPOSITPHOTOS_PORTAL_VIDEO_MAX_BYTES = 2 ** 32;

const DEPOSITPHOTOS_PORTAL_TIMEOUT_BASE_MS = 120_000;
const DEPOSITPHOTOS_PORTAL_TIMEOUT_MAX_MS = 3 * 60 * 60_000;
/** 2.5 Mbit/s: the slowest link that is reckoned with, shared by all uploads in flight. */
const DEPOSITPHOTOS_PORTAL_FLOOR_BYTES_PER_SEC = 312_500;
/** What that link carries before the longest deadline. */
export const DEPOSITPHOTOS_PORTAL_BUDGET_BYTES =
  (DEPOSITPHOTOS_PORTAL_FLOOR_BYTES_PER_SEC *
    (DEPOSITPHOTOS_PORTAL_TIMEOUT_MAX_MS - DEPOSITPHOTOS_PORTAL_TIMEOUT_BASE_MS)) /
  1000;

/** After these the request has left, so that an item may exist after all. */
export type PostedCause = 'rejected' | 'unreachable' | 'timeout';
/** After these nothing more is posted. */
export type HaltCause = 'stopped' | 'noToken' | 'gaveUp' | 'tooSlow';
export type FailureCause = PostedCause | HaltCause | 'type' | 'size' | 'local' | 'unfinished';

export interface PortalUploadFailure {
  name: string;
  ok: false;
  cause: FailureCause;
  posted: boolean;
  /** For the log. */
  reason: string;
}

export type PortalUploadResult = { name: string; ok: true; itemId: string } | PortalUploadFailure;

export const HALT_REASONS: Record<HaltCause, string> = {
  stopped: STOPPED_REASON,
  noToken: 'no Depositphotos session token — not sent through the website',
  gaveUp: 'not sent through the Depositphotos website: 3 uploads in a row failed there',
  tooSlow: 'not sent through the Depositphotos website: the connection was too slow',
};

const WORDINGS: Record<FailureCause, string> = {
  rejected: 'the Depositphotos website did not take this file',
  unreachable: 'the Depositphotos website could not be reached',
  timeout:
    'the upload to the Depositphotos website did not finish in time (a slow connection, or the website did not answer)',
  type: 'the Depositphotos website does not take this type of file',
  size: 'this file is larger than the Depositphotos website takes',
  local: 'this file could not be read on this computer',
  unfinished: UNFINISHED_TEXT,
  noToken: 'your Depositphotos login could not be used',
  gaveUp: 'the Depositphotos website refused several files in a row, so no more were sent through it',
  stopped: STOPPED_REASON,
  tooSlow: 'the connection to the Depositphotos website was too slow, so no more files were sent through it',
};

export function portalFailureText({ cause }: PortalUploadFailure): string {
  return WORDINGS[cause];
}

const MIME_TYPES: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.avi': 'video/x-msvideo',
};

export function mimeOf(name: string): string | undefined {
  return MIME_TYPES[extname(name).toLowerCase()];
}

export function portalUploadType(name: string): 'photo' | 'video' | undefined {
  const mime = mimeOf(name);
  if (!mime) return undefined;
  return mime.startsWith('image/') ? 'photo' : 'video';
}

/** The most uploads that are ever let run beside a file of this size, itself included. */
function portalUploadShare(size: number): number {
  const fitting = Math.floor(DEPOSITPHOTOS_PORTAL_BUDGET_BYTES / size);
  return Math.min(DEPOSITPHOTOS_PORTAL_CONCURRENCY, Math.max(1, fitting));
}

export function portalUploadTimeoutMs(size: number): number {
  const seconds = Math.ceil((portalUploadShare(size) * size) / DEPOSITPHOTOS_PORTAL_FLOOR_BYTES_PER_SEC);
  return Math.min(DEPOSITPHOTOS_PORTAL_TIMEOUT_MAX_MS, DEPOSITPHOTOS_PORTAL_TIMEOUT_BASE_MS + seconds * 1000);
}

/** The status never decides: when it makes no item, the endpoint answers 200 without a body. */
export function parsePortalUploadAnswer(
  status: number,
  contentType: string | undefined,
  text: string,
): { itemId: string } | { reason: string } {
  const id = parseRecord(text)?.item_id;
  const itemId = typeof id === 'string' || Number.isFinite(id) ? String(id).trim() : '';
  if (itemId) return { itemId };
  const type = contentType?.split(';')[0]?.trim() || 'untyped';
  const body = text.trim() ? `${text.length}-character ${type} body` : 'empty body';
  return { reason: `no item id (HTTP ${status}, ${body})` };
}

export function megabytes(bytes: number): string {
  return (bytes / 1_000_000).toFixed(1);
}
