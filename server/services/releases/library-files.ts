/* What is written into the library. */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ModelRelease, ReleaseModel } from '../../../common/releases/models';
import { draftIn } from '../../lib/drafts';
import { ensureModelFolder } from './model-folders';
import { buildReleaseFilename, releaseFilenameIsTaken } from './model-release-filename';
import { getModelFolder } from './model-release-paths';
import { createRelease, listReleasesByFileName, type NewRelease } from './model-release-records';
import { updateModel } from './model-release-store';

export type ImportedRelease = Omit<NewRelease, 'modelId' | 'fileName' | 'shootStateProvince'>;

/** Keeps a document under the library's name for it, and records it. Gives the name instead when that is taken. */
export function importRelease(
  model: ReleaseModel,
  facts: ImportedRelease,
  bytes: Buffer,
): { release: ModelRelease } | { takenName: string } {
  const fileName = buildReleaseFilename(model.fullLegalName, facts.purpose, facts.shootDate, facts.format);
  const folder = getModelFolder(model.folderName);
  if (releaseFilenameIsTaken(folder, fileName)) {
    // The very document may lie there without a record, as after its model was deleted and made again.
    const isRecorded = listReleasesByFileName(fileName).some(({ modelId }) => modelId === model.id);
    if (isRecorded || !readFileSync(join(folder, fileName)).equals(bytes)) return { takenName: fileName };
  } else {
    writeWhole(join(ensureModelFolder(model), fileName), bytes);
  }
  return { release: createRelease({ ...facts, modelId: model.id, fileName, shootStateProvince: '' }) };
}

export function storePortrait(model: ReleaseModel, extension: string, bytes: Buffer): ReleaseModel | null {
  const profileImage = `profile.${extension}`;
  writeWhole(join(ensureModelFolder(model), profileImage), bytes);
  return updateModel(model.id, { profileImage });
}

/** Half a document would hold its name for good, so a file gets the name only when it is on the disk. */
export function writeWhole(path: string, bytes: Uint8Array): void {
  const draft = draftIn(dirname(path));
  try {
    writeFileSync(draft, bytes, { flush: true });
    renameSync(draft, path);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}
