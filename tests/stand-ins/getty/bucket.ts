/* The upload bucket and the portal's signatures for it. Each request must be the very one that was signed. */
import { createHash, createHmac, type Hash, randomUUID } from 'node:crypto';
import type { PortalVisit } from '../portal';
import { json, type PortalReply } from '../portal-replies';
import { findBatch, type Routes, refuse, signedIn } from './session';
import type { Batch, BucketObject, GettyState } from './state';

export const BUCKET_HOST = 'getty-uploads.stand-in.test';
const KEY = /^submission\/(assets|csv_templates|releases)\/batch_(\d+)\/\d+_[\w.-]+$/;
const SMALLEST_PART = 5 * 1024 * 1024;
const SECRET = randomUUID();

/** What each signature needs besides the common parameters. */
const STEPS: Record<string, Record<string, RegExp>> = {
  get_init_headers: { acl: /^bucket-owner-full-control$/, encrypted: /^false$/ },
  get_chunk_headers: { part_number: /^[1-9]\d*$/, upload_id: /./ },
  get_list_headers: { upload_id: /./ },
  get_complete_headers: { upload_id: /./ },
};

interface Upload {
  key: string;
  contentType: string;
  announced: string;
  hash: Hash;
  parts: { size: number; etag: string; bytes?: Buffer }[];
}

const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');
const sign = (...facts: unknown[]) =>
  createHmac('sha256', SECRET).update(JSON.stringify(facts)).digest('hex');
const xml = (body: string, status = 200): PortalReply => ({
  status,
  headers: { 'content-type': 'application/xml' },
  body,
});
const fail = (code: string, status = 400) => xml(`<Error><Code>${code}</Code></Error>`, status);

/** The object under a key, if it lies where objects of this kind and batch belong. */
export function objectOf(
  state: GettyState,
  kind: string,
  batch: Batch,
  key: unknown,
): BucketObject | undefined {
  return `${key}`.startsWith(`submission/${kind}/batch_${batch.id}/`) ? state.objects[`${key}`] : undefined;
}

const signatures = signedIn(({ path, query }, state) => {
  const step = path.split('/').at(-1) ?? '';
  if (!STEPS[step]) return { status: 404 };
  const forms = {
    key: KEY,
    content_type: /\//,
    payload: /^[0-9a-f]{64}$/,
    region: /^us-west-2$/,
    ...STEPS[step],
  };
  const wrong = Object.entries(forms).find(([name, form]) => !form.test(query[name] ?? ''));
  if (wrong) return refuse(`${wrong[0]} is invalid`);
  if (query.host !== `https://${BUCKET_HOST}`) return refuse('host is invalid');
  if (!findBatch(state, KEY.exec(query.key ?? '')?.[2])) return refuse('No such batch', 404);
  const { key, payload, upload_id, part_number } = query;
  return json({
    Authorization: sign(step, key, payload, upload_id, part_number),
    'x-amz-content-sha256': payload,
    'Content-Type': query.content_type,
  });
});

function refusalOf(step: string, { host, path, headers, query, body }: PortalVisit): PortalReply | undefined {
  const payload = headers['x-amz-content-sha256'];
  if (host !== BUCKET_HOST) return { status: 404 };
  if (headers.cookie) return fail('UnexpectedCookie');
  if (headers.authorization !== sign(step, path.slice(1), payload, query.uploadId, query.partNumber))
    return fail('SignatureDoesNotMatch', 403);
  if (step === 'get_init_headers') return undefined;
  if (headers['content-length'] === undefined) return fail('MissingContentLength', 411);
  return payload === sha256(body) ? undefined : fail('XAmzContentSHA256Mismatch');
}

export function bucketRoutes(): Routes {
  const uploads = new Map<string | undefined, Upload>();

  function begin({ path, headers }: PortalVisit): PortalReply {
    // With characters that must be encoded in an address.
    const id = `${randomUUID()}+/=`;
    const announced = `${headers['x-amz-content-sha256']}`;
    const contentType = headers['content-type'] ?? '';
    uploads.set(id, { key: path.slice(1), contentType, announced, hash: createHash('sha256'), parts: [] });
    return xml(`<InitiateMultipartUploadResult><UploadId>${id}</UploadId></InitiateMultipartUploadResult>`);
  }

  function takePart(visit: PortalVisit, { plays }: GettyState): PortalReply {
    const { body, query } = visit;
    const upload = uploads.get(query.uploadId);
    if (!upload) return fail('NoSuchUpload', 404);
    if (Number(query.partNumber) !== upload.parts.length + 1) return fail('InvalidPartOrder');
    const etag = `"${randomUUID()}"`;
    const isMedia = upload.key.startsWith('submission/assets/');
    upload.hash.update(body);
    upload.parts.push({ size: body.length, etag, bytes: isMedia ? undefined : body });
    visit.body = Buffer.alloc(0);
    if (!plays.partsWithoutEtag) return { headers: { etag } };
    plays.partsWithoutEtag--;
    return {};
  }

  function complete({ body, query }: PortalVisit, state: GettyState): PortalReply {
    const upload = uploads.get(query.uploadId);
    if (!upload) return fail('NoSuchUpload', 404);
    const { key, parts, contentType, announced } = upload;
    const listed = parts.map(
      ({ etag }, at) => `<Part><PartNumber>${at + 1}</PartNumber><ETag>${etag}</ETag></Part>`,
    );
    if (!parts.length) return fail('MalformedXML');
    if (body.toString() !== `<CompleteMultipartUpload>${listed.join('')}</CompleteMultipartUpload>`)
      return fail('InvalidPart');
    if (parts.slice(0, -1).some(({ size }) => size < SMALLEST_PART)) return fail('EntityTooSmall');
    uploads.delete(query.uploadId);
    if (upload.hash.digest('hex') !== announced) return fail('BadDigest');
    state.objects[key] = {
      size: parts.reduce((sum, { size }) => sum + size, 0),
      sha256: announced,
      contentType,
      parts: parts.map(({ size }) => size),
      bytes: parts[0]?.bytes && Buffer.concat(parts.flatMap(({ bytes }) => bytes ?? [])),
    };
    return xml('<CompleteMultipartUploadResult/>');
  }

  return {
    'GET /ui/v2/upload_signatures/*': signatures,
    'PUT /submission/*': (visit, state) => refusalOf('get_chunk_headers', visit) ?? takePart(visit, state),
    'POST /submission/*': (visit, state) =>
      'uploads' in visit.query
        ? (refusalOf('get_init_headers', visit) ?? begin(visit))
        : (refusalOf('get_complete_headers', visit) ?? complete(visit, state)),
  };
}
