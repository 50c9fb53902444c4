/* The portal's upload bucket: always a multipart upload, each request with headers that the portal signs. */
import { createHash, randomInt } from 'node:crypto';
import { type HttpRequest, httpRequest } from '../../../../lib/http-client';
import { logAs } from '../log';
import { bucketOrigin } from '../urls';
import { type EspAccess, espFetch } from './esp-request';

/** Read piece by piece, since eight clips do not fit into memory. */
export interface S3Content {
  size: number;
  /** A piece need only last until the next one is asked for. */
  read(start: number, end: number): AsyncIterable<Uint8Array>;
}

interface S3UploadOptions {
  access: EspAccess;
  key: string;
  content: S3Content;
  contentType: string;
  /** One part for everything unless above 0. */
  chunkSize?: number;
}

const S3_REGION = 'us-west-2';

/** A refusal repeats what the request was signed with, and its text goes into the log and the history. */
const ECHOED =
  /<(AWSAccessKeyId|SignatureProvided|StringToSign\w*|CanonicalRequest\w*|Token-\d+)>.*?<\/\1>/gs;

const log = logAs('getty-s3');

export function inMemory(data: Uint8Array): S3Content {
  return {
    size: data.length,
    async *read(start, end) {
      yield data.subarray(start, end);
    },
  };
}

function sha256hex(data: Uint8Array | string): string {
  return createHash('sha256').update(data).digest('hex');
}

/** Holds nothing that would need escaping in an address. */
export function makeS3Key(prefix: string, batchId: string, fileName: string): string {
  return `${prefix}/batch_${batchId}/${randomInt(1e13, 1e14)}_${fileName.replace(/[^\w.-]/gu, '_')}`;
}

async function getSignedHeaders(
  access: EspAccess,
  endpoint: string,
  parameters: Record<string, string>,
): Promise<Record<string, string>> {
  const path = `/ui/v2/upload_signatures/${endpoint}?${new URLSearchParams(parameters)}`;
  return (await espFetch(path, access)).json() as Record<string, string>;
}

export async function s3Upload(options: S3UploadOptions): Promise<void> {
  const { access, key, content, contentType, chunkSize = 0 } = options;
  const host = bucketOrigin();
  const sign = (endpoint: string, payload: string, more: Record<string, string>) =>
    getSignedHeaders(access, endpoint, {
      key,
      content_type: contentType,
      payload,
      region: S3_REGION,
      host,
      ...more,
    });
  const send = async (query: string, request: HttpRequest) => {
    const answer = await httpRequest(`${host}/${key}?${query}`, { ...request, signal: access.signal });
    return { ok: answer.ok, etag: answer.headers.etag, text: (await answer.text()).replace(ECHOED, '') };
  };

  const ranges = rangesOf(content.size, chunkSize > 0 ? chunkSize : content.size);
  const digest = await digestOf(content.read(0, content.size), access.signal);
  log(`S3 upload: key=${key}, size=${content.size}B, hash=${digest.slice(0, 12)}…`);

  log('S3 step 1: initiating multipart upload…');
  const started = await send('uploads', {
    method: 'POST',
    headers: await sign('get_init_headers', digest, { acl: 'bucket-owner-full-control', encrypted: 'false' }),
  });
  const uploadId = /<UploadId>(.*?)<\/UploadId>/s.exec(started.text)?.[1];
  if (!uploadId) throw new Error(`S3 initiate failed: ${started.text}`);
  log(`S3 step 1: uploadId=${uploadId.slice(0, 20)}…`);
  const upload = { upload_id: uploadId };
  const query = `uploadId=${encodeURIComponent(uploadId)}`;

  const parts: string[] = [];
  for (const [start, end] of ranges) {
    const number = parts.length + 1;
    const body = { size: end - start, pieces: () => content.read(start, end) };
    log(`S3 step 2: uploading part ${number}/${ranges.length} (${body.size}B)…`);
    const payload = await digestOf(body.pieces(), access.signal);
    const headers = await sign('get_chunk_headers', payload, { part_number: `${number}`, ...upload });
    const { etag } = await send(`${query}&partNumber=${number}`, { method: 'PUT', headers, body });
    if (!etag) throw new Error(`S3 chunk ${number} upload failed — no ETag`);
    log(`S3 step 2: part ${number} uploaded, etag=${etag}`);
    parts.push(`<Part><PartNumber>${number}</PartNumber><ETag>${etag}</ETag></Part>`);
  }

  // The portal's own uploader asks for these, and lists nothing either.
  log('S3 step 3: listing parts…');
  await sign('get_list_headers', digest, upload);

  log('S3 step 4: completing multipart…');
  const body = `<CompleteMultipartUpload>${parts.join('')}</CompleteMultipartUpload>`;
  const headers = await sign('get_complete_headers', sha256hex(body), upload);
  const completed = await send(query, { method: 'POST', headers, body });
  // The bucket sends its 200 before it joins the parts, and a failure of that in the body.
  if (!completed.ok || completed.text.includes('<Error>')) {
    throw new Error(`S3 complete failed: ${completed.text}`);
  }
  log('S3 upload complete');
}

type Range = [start: number, end: number];

function rangesOf(size: number, partSize: number): Range[] {
  const ranges: Range[] = [];
  for (let start = 0; start < size; start += partSize) ranges.push([start, Math.min(size, start + partSize)]);
  return ranges;
}

async function digestOf(pieces: AsyncIterable<Uint8Array>, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256');
  for await (const piece of pieces) {
    signal?.throwIfAborted();
    hash.update(piece);
  }
  return hash.digest('hex');
}
