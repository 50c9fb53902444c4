/* The requests to the release library. */
import { isRecord } from '../../../common/json';
import type {
  CompleteRequest,
  FilenameAnswer,
  GenerationRequest,
  PrepareAnswer,
} from '../../../common/releases/generation';
import type {
  ModelAnswer,
  ModelDetailAnswer,
  ModelFields,
  ModelListAnswer,
  ReleaseImportRequest,
} from '../../../common/releases/models';
import { EMPTY_MODEL } from '../../../common/releases/models';
import { type CallOptions, callServer, fetchJson } from '../client/api';

const RELEASE_API_BASE = '/api/model-releases';

/** `error` is an English sentence or a code; empty when the server gave neither, or did not answer. */
type Outcome<Body = unknown> = { ok: true; body: Body } | { ok: false; error: string };

async function send<Body>(
  method: CallOptions['method'],
  path: string,
  body?: object,
): Promise<Outcome<Body>> {
  const answer = await callServer<Body>(`${RELEASE_API_BASE}${path}`, { method, body }).catch(() => null);
  if (answer?.ok && answer.body) return { ok: true, body: answer.body };
  const error = isRecord(answer?.body) ? answer.body.error : undefined;
  return { ok: false, error: typeof error === 'string' ? error : '' };
}

export const fetchReleaseModels = () => fetchJson<ModelListAnswer>(`${RELEASE_API_BASE}/models`);

/** Null for a model that the server does not give. */
export async function fetchReleaseModelDetail(id: number): Promise<ModelDetailAnswer | null> {
  const { ok, body } = await callServer<ModelDetailAnswer>(`${RELEASE_API_BASE}/models/${id}`);
  return ok ? body : null;
}

export const createReleaseModel = (fullLegalName: string) =>
  send<ModelAnswer>('POST', '/models', { ...EMPTY_MODEL, fullLegalName });

export const updateReleaseModel = (id: number, patch: Partial<ModelFields>) =>
  send<ModelAnswer>('PUT', `/models/${id}`, patch);

export const deleteReleaseModel = (id: number) => send('DELETE', `/models/${id}`);

export const uploadPortrait = (id: number, dataUri: string) =>
  send('POST', `/models/${id}/photo`, { dataUri });

export const importReleaseDocument = (id: number, request: ReleaseImportRequest) =>
  send('POST', `/models/${id}/releases/import`, request);

export const patchReleaseEnabled = (id: number, enabled: boolean) =>
  send('PATCH', `/releases/${id}`, { enabled });

export const prepareGeneration = (request: GenerationRequest) =>
  send<PrepareAnswer>('POST', '/generate/prepare', request);

export const completeGeneration = (request: CompleteRequest) => send('POST', '/generate/complete', request);

export function fetchReleaseFilename(
  query: Record<'modelId' | 'purpose' | 'shootDate' | 'format', string>,
): Promise<Outcome<FilenameAnswer>> {
  return send('GET', `/filename?${new URLSearchParams(query)}`);
}

/** A new portrait takes the name of the old one; only a new version makes the browser show it. */
export function modelPhotoUrl(id: number, profileImage: string, photoVersion?: number): string {
  if (!profileImage) return '';
  const version = photoVersion === undefined ? '' : `&t=${photoVersion}`;
  return `${RELEASE_API_BASE}/models/${id}/photo?v=${encodeURIComponent(profileImage)}${version}`;
}
