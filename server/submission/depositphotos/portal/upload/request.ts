/*
 * Posts one file to the website's upload endpoint as a multipart form and turns whatever happens
 * into an item id or a cause with its reason. The host comes from the environment, the deadline
 * and the meaning of the answer from the rules. The form is built as a head and a tail around the
 * file, so the file itself is not put together in memory here.
 */
import { randomBytes } from 'node:crypto';
import { errorText } from '../../../../lib/error-text';
import { HttpFailure, httpRequest } from '../../../../lib/http-client';
import { DEPOSITPHOTOS_ORIGIN } from '../page-portal';
import { uploadFields } from '../session-token';
import {
  mimeOf,
  type PostedCause,
  parsePortalUploadAnswer,
  portalUploadTimeoutMs,
  portalUploadType,
} from './rules';

export const NO_UPLOAD_HOST =
  'Corvalo cannot upload through the Depositphotos website: the host of its upload endpoint is not set (CVO_DEPOSITPHOTOS_UPLOAD_HOST).';

/** It has no default: nobody guesses a host that files and tokens are sent to. */
export function portalUploadHost(): string | undefined {
  // A blank value counts as not set. It is read anew for each post.
  return process.env.CVO_DEPOSITPHOTOS_UPLOAD_HOST?.trim() || undefined;
}

interface FilePost {
  name: string;
  absPath: string;
  size: number;
  token: string;
  userAgent: string;
}

export type PostAnswer = { itemId: string } | { cause: PostedCause; reason: string };

const REDIRECTS = [301, 302, 303, 307, 308];

/** Streams one file from disk. Only its own deadline ends it, never a stop. Never fails. */
export async function postFile({ name, absPath, size, token, userAgent }: FilePost): Promise<PostAnswer> {
  // The same id goes into the address and into the form's first field, so it is made once for
  // both.
  const progressId = randomBytes(16).toString('hex');
  const query = `X-Progress-ID=${progressId}&upload_type=${portalUploadType(name)}`;
  const boundary = `----${randomBytes(16).toString('hex')}`;
  // Grows with the size. For 100 MB, 20 uploads may share the link: 20 × 100 MB at 312,500 bytes/s
  // is 6400 s, plus the base of 120 s.
  const timeoutMs = portalUploadTimeoutMs(size);
  try {
    const host = portalUploadHost();
    // Thrown inside the `try`, so a missing host also comes back as an answer, with the cause
    // `unreachable`, before anything is sent.
    if (!host) throw new Error(NO_UPLOAD_HOST);
    const answer = await httpRequest(`https://${host}/mod_upload_item.php?${query}`, {
      method: 'POST',
      headers: {
        Origin: DEPOSITPHOTOS_ORIGIN,
        Referer: `${DEPOSITPHOTOS_ORIGIN}/`,
        'User-Agent': userAgent,
        'Content-Type': `multipart/form-data; boundary=${boundary}`,
      },
      body: { file: absPath, frame: formAround(name, uploadFields(token, progressId, 'files'), boundary) },
      redirect: 'manual',
      timeoutMs,
    });
    const text = await answer.text();
    // Redirects are not followed, so they arrive here as answers. Throwing makes them
    // `unreachable` and not a refusal of the file.
    if (REDIRECTS.includes(answer.status)) throw new Error('unexpected redirect');
    const verdict = parsePortalUploadAnswer(answer.status, answer.headers['content-type']?.toString(), text);
    return 'itemId' in verdict ? verdict : { cause: 'rejected', ...verdict };
  } catch (error) {
    // Only the client's own time-out gets this cause; everything else thrown above is
    // `unreachable`.
    return error instanceof HttpFailure && error.reason === 'timeout'
      ? { cause: 'timeout', reason: `timed out after ${Math.round(timeoutMs / 1000)} s` }
      : { cause: 'unreachable', reason: `the request failed (${errorText(error)})` };
  }
}

function formAround(fileName: string, fields: { name: string; value: string }[], boundary: string) {
  const opening = (name: string) => `--${boundary}\r\nContent-Disposition: form-data; name="${name}"`;
  const texts = fields.map(({ name, value }) => `${opening(name)}\r\n\r\n${value}\r\n`).join('');
  // As a browser escapes it.
  const quoted = fileName.replace(/["\r\n]/g, encodeURIComponent);
  // The file's part comes last and its header ends with an empty line, after which the file's
  // bytes follow. A quote or line break in the name would end the header early, so `a"b.jpg` is
  // sent as `a%22b.jpg`.
  const file = `${opening('file')}; filename="${quoted}"\r\nContent-Type: ${mimeOf(fileName)}\r\n\r\n`;
  // The line break before the closing boundary belongs to the boundary and not to the file.
  return { head: Buffer.from(texts + file), tail: Buffer.from(`\r\n--${boundary}--\r\n`) };
}
