import { changeKeywords } from '../../common/library/keyword-changes';
import { sanitizeMetadataFields } from '../../common/library/metadata-text';
import type {
  EffectiveMetadata,
  EnrichedFile,
  ImageMetadata,
  MetadataEdit,
} from '../../common/library/records';
import { EMPTY_METADATA } from '../../src/components/editor/several/merge-metadata';
import { type Route, serve } from './serve';

/* A server for the tests of the editors. It keeps records as the real one does and answers when it is told to. */

interface HeldRequest {
  method: string;
  path: string;
  body: Record<string, unknown>;
  /** Does what was asked and answers; a status refuses instead. */
  answer: (status?: number, body?: unknown) => Promise<void>;
}

export function startFakeServer(records: Record<string, Partial<ImageMetadata>>) {
  const stored = new Map<string, EffectiveMetadata>(
    Object.entries(records).map(([path, record], at) => [
      path,
      { ...EMPTY_RECORD, number: at + 1, ...record },
    ]),
  );
  const requests: HeldRequest[] = [];
  /** Which requests wait for `answer`; the others are answered at once. */
  let holds = (_method: string, _path: string) => false;

  const save = (path: string, { keywordChange, ...fields }: MetadataEdit) => {
    const known = stored.get(path)!;
    const keywords = keywordChange && changeKeywords(known.keywords, keywordChange);
    const record = { ...known, ...fields, ...(keywords && { keywords }) };
    const saved = { ...record, ...sanitizeMetadataFields(record) };
    stored.set(path, saved);
    return saved;
  };

  const handle = ({ method, path, body }: Omit<HeldRequest, 'answer'>, url: URL): unknown => {
    const { path: filePath, paths, patch, edited, ...fields } = body;
    switch (`${method} ${path}`) {
      case 'GET /api/metadata':
        return stored.get(url.searchParams.get('path')!);
      case 'POST /api/metadata/read':
        return { results: (paths as string[]).map((one) => ({ path: one, metadata: stored.get(one) })) };
      case 'PUT /api/metadata':
        return save(filePath as string, pick(fields, edited as string[]));
      case 'PATCH /api/metadata/batch':
        return {
          results: (paths as string[]).map((one) => ({ path: one, metadata: save(one, patch as object) })),
        };
      case 'POST /api/folder-data/detect-location':
        return { 'gps-location': 'Lisbon, Portugal', 'gps-keywords': '' };
      case 'GET /api/settings/agency-enabled':
        return { adobe: true, shutter: true, getty: true };
      default:
        return {};
    }
  };

  const receive: Route = (sent, url, init) => {
    const request = { method: init.method ?? 'GET', path: url.pathname, body: sent };
    return new Promise<Response>((resolve, reject) => {
      init.signal?.addEventListener('abort', () => reject(new DOMException('Aborted', 'AbortError')));
      // A read tells what was stored when it came in, not when its answer arrives.
      const early = request.method === 'GET' ? handle(request, url) : undefined;
      let isAnswered = false;
      const answer = async (status = 200, body?: unknown) => {
        if (isAnswered) return;
        isAnswered = true;
        resolve(Response.json(body ?? (status === 200 ? (early ?? handle(request, url)) : {}), { status }));
        // The page hears of it within the next turns.
        for (let turn = 0; turn < 50; turn += 1) await Promise.resolve();
      };
      requests.push({ ...request, answer });
      if (!holds(request.method, request.path)) void answer();
    });
  };
  serve({ '*': receive });

  return {
    stored,
    requests,
    hold(test: typeof holds) {
      holds = test;
    },
    saves: () => requests.filter(({ method }) => method === 'PUT' || method === 'PATCH'),
  };
}

const pick = (fields: object, names: readonly string[]) =>
  Object.fromEntries(Object.entries(fields).filter(([name]) => names.includes(name)));

export const EMPTY_RECORD: EffectiveMetadata = {
  ...EMPTY_METADATA,
  width: null,
  height: null,
  dateCreated: null,
  copyright: null,
  creator: null,
};

export function fileAt(path: string, more: Partial<EnrichedFile> = {}): EnrichedFile {
  return {
    path,
    name: path.split('/').at(-1),
    mediaType: 'photo',
    size: 0,
    modifiedTime: 0,
    createdTime: 0,
    ...more,
  } as EnrichedFile;
}
