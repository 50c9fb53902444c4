/*
 * The portal calls a card ready whatever became of its release, and accepts an attachment that it does not make.
 * So what it holds is read back, and every file whose release is not proven attached is held back.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { normalizePath } from '../../../../../common/paths';
import type { GettyReleaseEntry, ReleaseDocument } from '../../../../../common/releases/documents';
import { isEnhanced, type ReleaseModel } from '../../../../../common/releases/models';
import { errorText } from '../../../../lib/error-text';
import { getCachedMetadataAny } from '../../../../services/metadata/metadata-index';
import {
  toGettyEntries,
  toGettyEthnicities,
  toGettyGender,
} from '../../../../services/releases/getty-release-rules';
import { getReleasesRoot } from '../../../../services/releases/model-release-paths';
import { scanReleaseDocuments } from '../../../../services/releases/model-release-scan';
import { getModel } from '../../../../services/releases/model-release-store';
import { placeNow } from '../../../../services/storage/moved-files';
import { emitBrowser } from '../../../core/run-voice';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import type { GettyContribution } from '../../portal/api/contributions';
import { accessOf, type EspAccess } from '../../portal/api/esp-request';
import { detectMimeType } from '../../portal/api/mime-types';
import {
  type Association,
  associateGettyRelease,
  createGettyRelease,
  type ReleasePayload,
  readGettyAssociations,
  uploadReleaseDocument,
} from '../../portal/api/releases';
import { hasUploadHost, NO_UPLOAD_HOST_ERROR } from '../../portal/urls';
import { type Chunk, logRun, pathsOf } from '../run-state';

/** The reason, by the file's path. */
export type HeldBack = ReadonlyMap<string, string>;

type Person = Pick<ReleaseModel, 'fullLegalName' | 'dateOfBirth' | 'gender' | 'ethnicities'>;

interface Library {
  /** The library-relative paths of the documents that a file asks for. */
  readSelection(filePath: string): readonly string[];
  scan(): ReleaseDocument[];
  getModel(id: number): Person | null;
  exists(path: string): boolean;
}

export interface ReleaseStepDeps extends Library {
  readFile(path: string): Promise<Uint8Array>;
  upload(batchId: string, fileName: string, data: Uint8Array): Promise<string>;
  create(batchId: string, body: ReleasePayload): Promise<string>;
  associate(batchId: string, releaseId: string, contributionIds: string[]): Promise<void>;
  readAssociations(batchId: string): Promise<Association[]>;
}

interface ReleaseStepInput {
  batchId: string;
  filePaths: readonly string[];
  contributions: readonly GettyContribution[];
  deps: ReleaseStepDeps;
}

interface ReleaseStepResult {
  excluded: Map<string, string>;
  documentsUploaded: number;
  releasesCreated: number;
}

/** A document as the files chose it, and what the portal has made of it. */
interface Chosen {
  relativePath: string;
  files: string[];
  releaseIds: string[];
}

interface Step extends ReleaseStepInput {
  result: ReleaseStepResult;
  idOf(filePath: string): string | undefined;
  /** A file keeps its first reason. */
  exclude(files: readonly string[], reason: string): void;
}

const RELEASE_TYPE_MODEL = 'Model';

const LIBRARY: Library = {
  readSelection(path) {
    const metadata = getCachedMetadataAny(placeNow('getty', path));
    return metadata?.modelRelease ? metadata.gettyReleaseDocs : [];
  },
  scan: () => scanReleaseDocuments(),
  getModel,
  exists: existsSync,
};

/** The files whose release could not be sent. To be asked before an upload, which would be in vain. */
export function findUnreleased(filePaths: readonly string[]): HeldBack {
  const unreleased = new Map<string, string>();
  const documents = groupByDocument(filePaths, LIBRARY);
  if (documents.length === 0) return unreleased;
  if (!hasUploadHost()) {
    const reason = `Release cannot be sent to Getty — ${NO_UPLOAD_HOST_ERROR}`;
    return new Map(documents.flatMap(({ files }) => files.map((file) => [file, reason])));
  }
  const entries = readEntries(LIBRARY);
  // The whole library may be away for a while.
  if (entries.size === 0) return unreleased;
  for (const { relativePath, files } of documents) {
    const found = findDocument(relativePath, entries, LIBRARY);
    if (typeof found !== 'string') continue;
    for (const file of files) if (!unreleased.has(file)) unreleased.set(file, found);
  }
  return unreleased;
}

export async function attachChunkReleases(
  { page, batchId, entries, emit, label, signal }: Chunk,
  contributions: readonly GettyContribution[],
): Promise<HeldBack> {
  const filePaths = pathsOf(entries);
  try {
    const deps = defaultDeps(await accessOf(page, signal));
    const result = await attachGettyReleases({ batchId, filePaths, contributions, deps });
    const { releasesCreated, documentsUploaded } = result;
    if (releasesCreated > 0) {
      const message = `Attached ${releasesCreated} model release(s) from ${documentsUploaded} document(s)${label}`;
      emitBrowser(emit, message, 'metadata');
    }
    return result.excluded;
  } catch (error) {
    const reason = `Release step failed: ${errorText(error)}`;
    logRun(reason + label);
    return new Map(filePaths.map((path) => [path, reason]));
  }
}

export async function attachGettyReleases(input: ReleaseStepInput): Promise<ReleaseStepResult> {
  const { filePaths, contributions, deps } = input;
  const result: ReleaseStepResult = { excluded: new Map(), documentsUploaded: 0, releasesCreated: 0 };
  const documents = groupByDocument(filePaths, deps);
  if (documents.length === 0) return result;

  const entries = readEntries(deps);
  const ids = new Map(contributions.map(({ id, file_name }) => [sameNameKey(file_name ?? ''), String(id)]));
  const step: Step = {
    ...input,
    result,
    idOf: (path) => ids.get(sameNameKey(basename(path))),
    exclude(files, reason) {
      for (const file of files) if (!result.excluded.has(file)) result.excluded.set(file, reason);
    },
  };
  for (const chosen of documents) {
    const found = findDocument(chosen.relativePath, entries, deps);
    const failure = typeof found === 'string' ? found : await sendDocument(step, chosen, found);
    if (failure) step.exclude(chosen.files, failure);
  }
  if (result.releasesCreated > 0) await readBack(step, documents);
  return result;
}

function buildReleasePayload(
  { fileName, origin }: Pick<ReleaseDocument, 'fileName' | 'origin'>,
  person: Person,
  key: string,
  batchId: string,
): ReleasePayload {
  const ethnicities = toGettyEthnicities(person.ethnicities);
  return {
    file_name: person.fullLegalName,
    file_path: key,
    mime_type: detectMimeType(fileName),
    release_type: RELEASE_TYPE_MODEL,
    enhanced: origin !== null && isEnhanced(origin),
    model_date_of_birth: person.dateOfBirth,
    submission_batch_id: batchId,
    ...(person.gender.trim() !== '' && { model_gender: toGettyGender(person.gender) }),
    ...(ethnicities.length > 0 && { model_ethnicities: ethnicities }),
  };
}

function defaultDeps(access: EspAccess): ReleaseStepDeps {
  return {
    ...LIBRARY,
    readFile: (path) => readFile(path),
    upload: (...args) => uploadReleaseDocument(access, ...args),
    create: (...args) => createGettyRelease(access, ...args),
    associate: (...args) => associateGettyRelease(access, ...args),
    readAssociations: (batchId) => readGettyAssociations(access, batchId),
  };
}

/** One upload serves all files of a document. */
function groupByDocument(filePaths: readonly string[], deps: Library): Chosen[] {
  const documents = new Map<string, Chosen>();
  for (const file of filePaths) {
    for (const relativePath of deps.readSelection(file)) {
      const key = normalizePath(relativePath);
      const chosen = documents.get(key) ?? { relativePath, files: [], releaseIds: [] };
      if (!chosen.files.includes(file)) chosen.files.push(file);
      documents.set(key, chosen);
    }
  }
  return [...documents.values()];
}

type Entries = ReadonlyMap<string, GettyReleaseEntry>;

function readEntries(library: Library): Entries {
  const entries = toGettyEntries(library.scan());
  return new Map(entries.map((entry) => [normalizePath(entry.relativePath), entry]));
}

interface Found {
  entry: GettyReleaseEntry;
  path: string;
  people: Person[];
}

/** Gives the reason when it cannot be sent. */
function findDocument(relativePath: string, entries: Entries, library: Library): Found | string {
  const entry = entries.get(normalizePath(relativePath));
  if (!entry) return `Release document is no longer in the library: ${relativePath}`;
  if (!entry.selectable) return `Release cannot be sent to Getty — ${entry.reason}`;
  // The library's spelling: the chosen one may come from another system.
  const path = join(getReleasesRoot(), entry.relativePath);
  if (!library.exists(path)) return `Release document is missing from disk: ${relativePath}`;
  const people = entry.models.flatMap(({ id }) => library.getModel(id) ?? []);
  return people.length > 0 ? { entry, path, people } : `No model profile for release: ${relativePath}`;
}

/** Gives the reason when the document could not be sent at all. */
async function sendDocument(step: Step, chosen: Chosen, found: Found): Promise<string | null> {
  const { batchId, deps, result } = step;
  const { relativePath, files } = chosen;
  const { entry, path, people } = found;
  const unlisted = files.filter((file) => !step.idOf(file));
  step.exclude(unlisted, 'Getty has not listed this file yet, so its release could not be attached');
  const ids = files.flatMap((file) => step.idOf(file) ?? []);
  if (ids.length === 0) return null;

  let key: string;
  try {
    key = await deps.upload(batchId, entry.fileName, await deps.readFile(path));
  } catch (error) {
    return `Release upload failed for ${relativePath}: ${errorText(error)}`;
  }
  result.documentsUploaded++;
  for (const person of people) {
    try {
      const releaseId = await deps.create(batchId, buildReleasePayload(entry, person, key, batchId));
      result.releasesCreated++;
      chosen.releaseIds.push(releaseId);
      await deps.associate(batchId, releaseId, ids);
    } catch (error) {
      step.exclude(
        files,
        `Release failed for ${person.fullLegalName} (${relativePath}): ${errorText(error)}`,
      );
    }
  }
  return null;
}

async function readBack({ batchId, deps, idOf, exclude }: Step, documents: readonly Chosen[]): Promise<void> {
  try {
    const pairs = await deps.readAssociations(batchId);
    const isAttached = (file: string, releaseId: string) =>
      pairs.some((pair) => pair.releaseId === releaseId && pair.contributionId === idOf(file));
    for (const { relativePath, files, releaseIds } of documents) {
      const lacking = files.filter((file) => !releaseIds.every((id) => isAttached(file, id)));
      exclude(lacking, `Getty did not confirm the release attached (${relativePath}) — not submitted`);
    }
  } catch (error) {
    for (const { files } of documents)
      exclude(files, `Could not confirm releases attached: ${errorText(error)}`);
  }
}
