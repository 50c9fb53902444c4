/* The server's two hands in making a release: before anything is drawn, and after the shell has written it. */
import { join } from 'node:path';
import { localDay } from '../../../common/local-time';
import type {
  CompleteRequest,
  FilenameAnswer,
  GenerationRequest,
  PrepareAnswer,
  ReleaseRefusal,
} from '../../../common/releases/generation';
import type { ReleaseModel } from '../../../common/releases/models';
import { isBirthDate, isReleaseDate } from '../../../common/releases/release-date';
import { isSignaturePath } from '../../../common/releases/signature-path';
import { getDb } from '../storage/database';
import { getSetting } from '../storage/settings';
import { ensureModelFolder } from './model-folders';
import { buildReleaseFilename, releaseFilenameIsTaken } from './model-release-filename';
import { getModelFolder, isPlainFileName } from './model-release-paths';
import { createRelease } from './model-release-records';
import { clearSignature, getModel } from './model-release-store';
import { absentFolderRefusal, NOT_A_SHOOT_DATE } from './refusals';

type Shoot = Pick<GenerationRequest, 'purpose' | 'shootDate' | 'format'>;

/** Reserves nothing, so it may be asked at every keystroke. */
export function previewFilename(model: ReleaseModel, { purpose, shootDate, format }: Shoot): FilenameAnswer {
  const fileName = buildReleaseFilename(model.fullLegalName, purpose, shootDate, format);
  return { fileName, taken: releaseFilenameIsTaken(getModelFolder(model.folderName), fileName) };
}

/** Every refusal comes before anything is created. */
export function prepareGeneration(request: GenerationRequest): PrepareAnswer | ReleaseRefusal {
  const creator = {
    creatorName: setting('releaseCreatorName'),
    creatorEmail: setting('releaseCreatorEmail'),
  };
  if (!creator.creatorName || !creator.creatorEmail) return { error: 'creator-identity-missing' };
  if (!request.purpose.trim() || !request.shootDate.trim())
    return { error: 'Shoot purpose and date are required' };
  if (!isReleaseDate(request.shootDate)) return { error: NOT_A_SHOOT_DATE };
  const models = request.modelIds.flatMap((id) => getModel(id) ?? []);
  if (models.length === 0) return { error: 'Select at least one model' };
  const notSigned = signatureRefusal(models);
  if (notSigned) return notSigned;
  if (!models.every(({ dateOfBirth }) => isBirthDate(dateOfBirth))) return { error: 'date-of-birth-missing' };
  if (request.preview) return { models, targets: [], creator };

  const named = models.map((model) => ({ model, ...previewFilename(model, request) }));
  const clash = named.find(({ taken }) => taken);
  if (clash) return { error: 'filename-taken', fileName: clash.fileName };
  const absent = models.map(absentFolderRefusal).find(Boolean);
  if (absent) return absent;
  const targets = named.map(({ model, fileName }) => {
    const dir = ensureModelFolder(model);
    return { dir, fileName, outputPath: join(dir, fileName) };
  });
  return { models, targets, creator };
}

/** Records what was written. A signature is used once: the next shoot starts unsigned. */
export function completeGeneration(request: CompleteRequest): void {
  const { purpose, shootDate, shootCountry, shootStateProvince, format } = request;
  const dateSigned = localDay(new Date());
  const shoot = { purpose, shootDate, shootCountry, shootStateProvince, format, dateSigned };
  for (const modelId of request.modelIds) {
    const fileName = request.written.find((entry) => entry.modelId === modelId)?.fileName ?? '';
    if (!isPlainFileName(fileName)) continue;
    getDb().transaction(() => {
      createRelease({ ...shoot, modelId, fileName, origin: 'generated' });
      clearSignature(modelId);
    })();
  }
}

/** Signatures are read from the records, so that no request can bring one for somebody. */
function signatureRefusal(models: readonly ReleaseModel[]): ReleaseRefusal | undefined {
  if (!setting('releaseCreatorSignature')) return { error: 'creator-signature-missing' };
  const whose = (test: (path: string) => boolean) =>
    models
      .filter((model) => test(model.signaturePath))
      .map(({ id, fullLegalName }) => ({ id, name: fullLegalName }));
  const unsigned = whose((path) => path.trim() === '');
  if (unsigned.length > 0) return { error: 'signatures-outstanding', unsigned };
  const invalid = whose((path) => !isSignaturePath(path));
  return invalid.length > 0 ? { error: 'signature-invalid', invalid } : undefined;
}

function setting(key: string): string {
  return (getSetting(key) ?? '').trim();
}
