/* Reports what lies in the library, and takes no view on any agency. A document belongs to whose folder it is in. */
import { join, parse } from 'node:path';
import type { ReleaseDocument } from '../../../common/releases/documents';
import type { ReleaseModelSummary } from '../../../common/releases/models';
import { type Entry, readEntriesSync } from '../../lib/entries';
import { getReleasesRoot } from './model-release-paths';
import { listReleasesForModel } from './model-release-records';
import { listModelSummaries } from './model-release-store';

const PAGEABLE_EXTENSIONS = ['jpg', 'jpeg', 'png'];
const RELEASE_EXTENSIONS = ['pdf', ...PAGEABLE_EXTENSIONS];

export function scanReleaseDocuments(): ReleaseDocument[] {
  const root = getReleasesRoot();
  const models = new Map(listModelSummaries().map((model) => [model.folderName, model]));
  const entries = entriesOf(root);
  const folders = entries.filter((entry) => entry.isDirectory());
  return [
    ...documentsAmong(entries, ''),
    ...folders.flatMap(({ name }) => documentsAmong(entriesOf(join(root, name)), name, models.get(name))),
  ];
}

interface ReleaseFile {
  fileName: string;
  base: string;
  extension: string;
}

function documentsAmong(
  entries: Entry[],
  folderName: string,
  model?: ReleaseModelSummary,
): ReleaseDocument[] {
  const files = entries
    .filter((entry) => entry.isFile())
    .map(toReleaseFile)
    .filter(isReleaseFile);
  const oldestFirst = model ? listReleasesForModel(model.id).sort((a, b) => a.id - b.id) : [];
  const records = new Map(oldestFirst.map((release) => [release.fileName, release]));
  const unbound = folderName === '' ? 'stray-file' : 'no-model-record';
  return files.map((file) => ({
    relativePath: join(folderName, file.fileName),
    fileName: file.fileName,
    folderName,
    extension: file.extension,
    pageSiblings: pageFilesOf(file, files),
    models: model ? [{ id: model.id, fullLegalName: model.fullLegalName, folderName }] : [],
    origin: records.get(file.fileName)?.origin ?? null,
    unresolvedReason: model ? null : unbound,
    enabled: records.get(file.fileName)?.enabled ?? true,
  }));
}

function toReleaseFile({ name: fileName }: Entry): ReleaseFile {
  const { name, ext } = parse(fileName);
  return { fileName, base: name, extension: ext.slice(1).toLowerCase() };
}

function isReleaseFile({ base, extension }: ReleaseFile): boolean {
  return RELEASE_EXTENSIONS.includes(extension) && base.toLowerCase() !== 'profile';
}

function pageFilesOf(first: ReleaseFile, files: readonly ReleaseFile[]): string[] {
  if (!PAGEABLE_EXTENSIONS.includes(first.extension)) return [];
  return files
    .filter(({ base, extension }) => extension === first.extension && base.startsWith(first.base))
    .filter(({ base }) => /^-\d{2,}$/.test(base.slice(first.base.length)))
    .map(({ fileName }) => fileName)
    .sort();
}

function entriesOf(folder: string): Entry[] {
  try {
    return readEntriesSync(folder);
  } catch {
    return [];
  }
}
