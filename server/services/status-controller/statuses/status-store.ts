import { type AgencyKey, agencyKey, type TrackedAgency } from '../../../../common/agencies/agencies';
import type { FileIdEntry } from '../../../../common/agencies/statuses';
import { pathKey } from '../../../lib/path-key';
import { inTurns } from '../../../lib/turns/in-turns';
import { prepared } from '../../storage/database';
import { notedFiles } from '../../storage/file-notes';
import { DIRECTLY_IN_FOLDER, folderBounds, UNDER_FOLDER } from '../../storage/stored-paths';
import { CHUNK_SIZE, IN_LIST, withoutEmpty, writeRows } from '../rows';
import { type AgencyStatusEntry, StatusMap } from './status-map';
import { SUBMITTED_STATUSES } from './status-rank';

/* One agency's table of the files it was given. A row keeps the spelling of the path that created it. */

export type Statuses = ReadonlyMap<string, AgencyStatusEntry>;

export interface StatusReads {
  /** Keyed by the stored paths; `get` and `has` take a path in any case of A to Z. */
  getStatusForFiles(paths: readonly string[]): Statuses;
  /** The files directly in the folder. */
  getStatusForFolder(folder: string): Statuses;
  findByFileId(fileId: string): string | null;
  /** The stored paths of that file name, or with `allPaths` every stored path. */
  findPathsByOriginalName(name: string, allPaths?: boolean): string[];
  getFileIdCount(): number;
}

export function statusReads(agency: TrackedAgency): StatusReads {
  const table = tableOf(agency);
  const columns = `file_path AS path, status, file_id AS fileId, submitted_at AS submittedAt`;
  const read = (condition: string, value: unknown): Statuses => {
    const rows = prepared<AgencyStatusEntry & { path: string }>(
      `SELECT ${columns}${hasBatches(agency) ? ', batch_id AS batchId' : ''} FROM ${table} WHERE ${condition}`,
    ).all(value);
    return new StatusMap(rows.map(({ path, ...entry }) => [path, withoutEmpty(entry)] as const));
  };
  return {
    getStatusForFiles: (paths) => read(`file_path ${IN_LIST}`, JSON.stringify(paths)),
    getStatusForFolder: (folder) => read(`${UNDER_FOLDER} AND ${DIRECTLY_IN_FOLDER}`, folderBounds(folder)),
    findByFileId: (fileId) =>
      prepared<{ file_path: string }>(`SELECT file_path FROM ${table} WHERE file_id = ?`).get(fileId)
        ?.file_path ?? null,
    findPathsByOriginalName: (name, allPaths = false) =>
      prepared<{ file_path: string }>(`SELECT file_path FROM ${table}`)
        .all()
        .map((row) => row.file_path)
        .filter((path) => allPaths || path.endsWith(`/${name}`) || path.endsWith(`\\${name}`)),
    getFileIdCount: () =>
      prepared<{ count: number }>(`SELECT count(*) AS count FROM ${table} WHERE file_id <> ''`).get()
        ?.count ?? 0,
  };
}

/**
 * Only a submitted status sets the time of submission, and only a batch id replaces a batch id. A new row gets no time
 * unless the agency has confirmed the submit or a run has noted it: the file may have been there for years.
 */
export function batchSetStatus(
  agency: TrackedAgency,
  paths: readonly string[],
  status: string,
  { batchId, isConfirmed = false }: { batchId?: string; isConfirmed?: boolean } = {},
): number {
  const [batchColumn, batchValue, batchUpdate] = hasBatches(agency)
    ? [', batch_id', ', @batchId', ', batch_id = coalesce(excluded.batch_id, batch_id)']
    : ['', '', ''];
  const isSubmitted = SUBMITTED_STATUSES.has(status);
  const noted = isSubmitted && !isConfirmed ? notedFiles(`${agency}-submit`) : undefined;
  return writeRows(
    `INSERT INTO ${tableOf(agency)} (file_path, status, submitted_at, updated_at${batchColumn})
     VALUES (@path, @status, iif(@isKnown, datetime('now'), NULL), datetime('now')${batchValue})
     ON CONFLICT (file_path) DO UPDATE SET status = excluded.status, updated_at = excluded.updated_at,
       submitted_at = ${isSubmitted ? 'excluded.updated_at' : 'submitted_at'}${batchUpdate}`,
    paths,
    (path) => {
      const isKnown = isSubmitted && (!noted || noted.has(pathKey(path)));
      return { path, status, isKnown: Number(isKnown), batchId: batchId || null };
    },
  );
}

export function batchClearStatus(agency: TrackedAgency, paths: readonly string[]): number {
  return writeRows(`DELETE FROM ${tableOf(agency)} WHERE file_path = @path`, paths, (path) => ({ path }));
}

/** A file without a row gets none. */
export function batchSetFileIds(agency: TrackedAgency, entries: readonly FileIdEntry[]): number {
  return writeRows(
    `UPDATE ${tableOf(agency)} SET file_id = @fileId, updated_at = datetime('now') WHERE file_path = @filePath`,
    entries,
    ({ filePath, fileId }) => ({ filePath, fileId }),
  );
}

export function batchSetStatusAsync(
  agency: TrackedAgency,
  paths: readonly string[],
  status: string,
): Promise<number> {
  return sumInTurns(paths, (slice) => batchSetStatus(agency, slice, status));
}

export function batchClearStatusAsync(agency: TrackedAgency, paths: readonly string[]): Promise<number> {
  return sumInTurns(paths, (slice) => batchClearStatus(agency, slice));
}

async function sumInTurns(
  paths: readonly string[],
  write: (slice: readonly string[]) => number,
): Promise<number> {
  let sum = 0;
  for await (const slice of inTurns(paths, CHUNK_SIZE)) sum += write(slice);
  return sum;
}

function tableOf(agency: TrackedAgency): `${AgencyKey}_submissions` {
  return `${agencyKey(agency)}_submissions`;
}

function hasBatches(agency: TrackedAgency): boolean {
  return agency === 'getty';
}
