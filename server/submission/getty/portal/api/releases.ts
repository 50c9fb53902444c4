/* Getty keeps no library of releases: each batch gets its documents anew. */
import { BATCHES_API } from '../urls';
import { type EspAccess, espCreate, espFetch } from './esp-request';
import { detectMimeType } from './mime-types';
import { inMemory, makeS3Key, s3Upload } from './s3-upload';

/** Flat: the portal refuses a wrapped body. */
export interface ReleasePayload {
  /** Shown as the name of the release. */
  file_name: string;
  file_path: string;
  mime_type: string;
  release_type: string;
  enhanced: boolean;
  model_date_of_birth: string;
  submission_batch_id: string;
  model_gender?: string;
  model_ethnicities?: string[];
}

export interface Association {
  contributionId: string;
  releaseId: string;
}

const RELEASE_PREFIX = 'submission/releases';

/** Gives the document's key in the bucket. */
export async function uploadReleaseDocument(
  access: EspAccess,
  batchId: string,
  fileName: string,
  data: Uint8Array,
): Promise<string> {
  const key = makeS3Key(RELEASE_PREFIX, batchId, fileName);
  await s3Upload({ access, key, content: inMemory(data), contentType: detectMimeType(fileName) });
  return key;
}

export function createGettyRelease(
  access: EspAccess,
  batchId: string,
  body: ReleasePayload,
): Promise<string> {
  return espCreate(`${BATCHES_API}/${batchId}/releases`, access, body);
}

/** Takes the ids of the contributions list, not those on the cards. The portal answers 204 to any id. */
export async function associateGettyRelease(
  access: EspAccess,
  batchId: string,
  releaseId: string,
  contributionIds: readonly string[],
): Promise<void> {
  if (contributionIds.length === 0) return;
  await espFetch(`${BATCHES_API}/${batchId}/releases/${releaseId}/associations`, access, 'POST', {
    submission_batch_id: batchId,
    release_id: releaseId,
    contribution_ids: contributionIds,
  });
}

export async function readGettyAssociations(access: EspAccess, batchId: string): Promise<Association[]> {
  const rows = (await espFetch(`${BATCHES_API}/${batchId}/contribution_release_associations`, access)).json();
  if (!Array.isArray(rows)) return [];
  return rows.map((row) => ({
    contributionId: String(row.contribution_id),
    releaseId: String(row.release_id),
  }));
}
