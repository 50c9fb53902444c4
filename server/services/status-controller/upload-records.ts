import { basename, dirname, resolve } from 'node:path';
import type { Database } from 'better-sqlite3';
import type { UntrackedAgency } from '../../../common/agencies/agencies';
import { isUntrackedAgency, UNTRACKED_AGENCIES } from '../../../common/agencies/agencies';
import { errorText } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import type { LogDomain } from '../../lib/logger/types';
import { pathKey } from '../../lib/path-key';
import { getDb, prepared } from '../storage/database';
import { placeNow, placeOfDeleted } from '../storage/moved-files';
import { readRowsOfFiles } from '../storage/rows-of-files';
import { broadcastFolderChanged } from './broadcast';
import { countAsKnown } from './replaced-files';

/*
 * Some agencies, and the user's own FTP destinations, never tell what became of a file. All that is kept of them
 * is that the file arrived there, when it first did, and whether a run has seen it or the user said so.
 */

export const DESTINATION_KEY_PREFIX = 'ftp:';

/** A bare name or a path that ends in it. */
const SENT_AS = 'coalesce(sent_as, file_path)';

type UploadSource = 'run' | 'manual';

interface UntrackedRecord {
  agencies: UntrackedAgency[];
  /** Epoch milliseconds; an agency without a valid time is left out. */
  uploadedAt: Partial<Record<UntrackedAgency, number>>;
}

/** Both are keyed by the paths as they were asked for; files without a record are left out. */
interface UploadRecords {
  untracked: Map<string, UntrackedRecord>;
  /** The ids of the destinations, sorted. */
  destinations: Map<string, string[]>;
}

/** Also the name under which the destination's run holds its paths. */
export function destinationRecordKey(destinationId: string): string {
  return DESTINATION_KEY_PREFIX + destinationId;
}

/** Gives the files that had no such record. The first record counts: others change neither time nor source. */
export function insertUntrackedUploads(
  db: Database,
  recordKey: string,
  paths: readonly string[],
  source: UploadSource,
  sentAs: readonly string[] = [],
  size?: number,
): string[] {
  if (paths.length === 0) return [];
  const insert = db.prepare(
    `INSERT INTO untracked_uploads (file_path, agency, source, uploaded_at, sent_as, sent_size)
     VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (file_path, agency) DO NOTHING`,
  );
  const now = Date.now();
  const rename = db.prepare('UPDATE untracked_uploads SET sent_as = ? WHERE file_path = ? AND agency = ?');
  const isNew = (path: string, at: number) => {
    if (insert.run(path, recordKey, source, now, sentAs[at] ?? path, size).changes > 0) return true;
    // An agency lists what went last. An own server may keep the first copy too.
    if (sentAs[at] && isUntrackedAgency(recordKey)) rename.run(sentAs[at], path, recordKey);
    return false;
  };
  return db.transaction(() => paths.filter(isNew))();
}

/** Gives the files that had such a record. */
export function deleteUntrackedUploads(db: Database, recordKey: string, paths: readonly string[]): string[] {
  if (paths.length === 0) return [];
  const remove = db.prepare('DELETE FROM untracked_uploads WHERE file_path = ? AND agency = ?');
  return db.transaction(() => paths.filter((path) => remove.run(path, recordKey).changes > 0))();
}

interface UploadRow {
  agency: string;
  uploaded_at: number;
}

/**
 * For a file that is gone: its copy stays at the agency or own server. No later file of that name may pass for it, or
 * replace it. Tells how many records there were.
 */
export function keepUploadsOfDeleted(filePath: string, number?: number): number {
  const keep = prepared('UPDATE OR REPLACE untracked_uploads SET file_path = ? WHERE file_path = ?');
  return keep.run(placeOfDeleted(filePath, number), filePath).changes;
}

/** One pass for all agencies and destinations, since every folder that is opened waits for it. */
export function batchGetUploadRecords(db: Database, paths: readonly string[]): UploadRecords {
  const rowsAt = readRowsOfFiles<UploadRow>(
    db,
    paths,
    'agency, uploaded_at',
    'untracked_uploads ON file_path = asked.value',
  );
  const records: UploadRecords = { untracked: new Map(), destinations: new Map() };
  for (const [place, path] of paths.entries()) {
    const rows = rowsAt(place);
    if (rows.length === 0) continue;
    const timeOf = new Map(rows.map((row) => [row.agency, row.uploaded_at]));

    const agencies = UNTRACKED_AGENCIES.filter((agency) => timeOf.has(agency));
    if (agencies.length > 0) {
      const times = agencies.map((agency) => [agency, timeOf.get(agency) ?? 0] as const);
      const uploadedAt = Object.fromEntries(times.filter(([, time]) => Number.isFinite(time) && time > 0));
      records.untracked.set(path, { agencies, uploadedAt });
    }
    const destinations = [...timeOf.keys()]
      .filter((key) => key.startsWith(DESTINATION_KEY_PREFIX))
      .map((key) => key.slice(DESTINATION_KEY_PREFIX.length));
    if (destinations.length > 0) records.destinations.set(path, destinations.sort());
  }
  return records;
}

/** The files that first reached the agency at that time or later. */
export function uploadsSince(db: Database, agency: UntrackedAgency, time: number): string[] {
  return db
    .prepare<[string, number], string>(
      'SELECT file_path FROM untracked_uploads WHERE agency = ? AND uploaded_at >= ?',
    )
    .pluck()
    .all(agency, time);
}

interface Upload {
  path: string;
  source: UploadSource;
  uploadedAt: number;
  /** The name that the agency knows. The file may have another by now. */
  sentAs: string;
}

/** The oldest first. */
export function uploadsTo(db: Database, agency: UntrackedAgency): Upload[] {
  return db
    .prepare<[string], Upload>(
      `SELECT file_path AS path, source, uploaded_at AS uploadedAt, ${SENT_AS} AS sentAs
       FROM untracked_uploads WHERE agency = ? ORDER BY uploaded_at`,
    )
    .all(agency)
    .map((upload) => ({ ...upload, sentAs: basename(upload.sentAs) }));
}

/** By the names under which a run knows the folder's files. */
export function namesAt(agency: UntrackedAgency, folder: string): (name: string) => string | undefined {
  const sentAs = new Map(uploadsTo(getDb(), agency).map((upload) => [pathKey(upload.path), upload.sentAs]));
  return (name) => sentAs.get(pathKey(placeNow(agency, resolve(folder, name))));
}

export function countDestinationRecords(db: Database, destinationId: string): number {
  const count = db.prepare<[string], number>('SELECT count(*) FROM untracked_uploads WHERE agency = ?');
  return count.pluck().get(destinationRecordKey(destinationId)) ?? 0;
}

/** Part of the caller's transaction, which removes the destination itself. Gives the files that had a record. */
export function deleteDestinationRecords(db: Database, destinationId: string): string[] {
  return db
    .prepare<[string], string>('DELETE FROM untracked_uploads WHERE agency = ? RETURNING file_path')
    .pluck()
    .all(destinationRecordKey(destinationId));
}

/** Records what a run has seen arrive at the agency. Never fails: the run's own outcome stands. */
export function recordProvenUploads(
  agency: UntrackedAgency,
  folder: string,
  names: readonly string[],
  sentAs = names,
): void {
  recordRun(agency, folder, names, agency, `uploaded file(s) for ${agency}`, sentAs);
}

/** To be called for each file as soon as it is sent, so that the record survives a run that breaks off. */
export function recordDestinationUploads(
  destinationId: string,
  folder: string,
  names: readonly string[],
  size?: number,
): void {
  const what = `sent file(s) for destination ${destinationId}`;
  recordRun(destinationRecordKey(destinationId), folder, names, 'ftp-destinations', what, names, size);
}

/** Whether the file has arrived there, and under this name. */
export function isRecordedAtDestination(destinationId: string, folder: string, name: string): boolean {
  const recordKey = destinationRecordKey(destinationId);
  const sentAs = getDb()
    .prepare<[string, string], string>(
      `SELECT ${SENT_AS} FROM untracked_uploads WHERE file_path = ? AND agency = ?`,
    )
    .pluck()
    .get(placeNow(recordKey, resolve(folder, name)), recordKey);
  return sentAs !== undefined && isSameName(sentAs, name);
}

export interface SentFile {
  path: string;
  sentAs: string;
  /** That of its copy, where it is known. */
  size: number | null;
}

/** The files that may have arrived there under this name, in whatever folder they lie. */
export function sentUnderName(destinationId: string, name: string): SentFile[] {
  // SQLite knows the letter case of ASCII alone. Each "_" fits any letter too, and other names may end as this one does.
  const pattern = `%${name.normalize('NFC').replace(/[^ -~]+/g, '%')}`;
  return getDb()
    .prepare<[string, string, string], SentFile>(
      `SELECT file_path AS path, ${SENT_AS} AS sentAs, sent_size AS size FROM untracked_uploads
       WHERE agency = ? AND (file_path LIKE ? OR sent_as LIKE ?)`,
    )
    .all(destinationRecordKey(destinationId), pattern, pattern)
    .filter(({ path, sentAs }) => isSameName(path, name) || isSameName(sentAs, name));
}

/** To a server that may tell neither letter case nor the two forms of an accent apart. */
function isSameName(path: string, name: string): boolean {
  const [own, other] = [basename(path), name].map((text) => text.normalize('NFC').toLowerCase());
  return own === other;
}

/** For a file whose copy there is lost. Never fails either. */
export function forgetDestinationUpload(destinationId: string, folder: string, name: string): void {
  const recordKey = destinationRecordKey(destinationId);
  try {
    const path = placeNow(recordKey, resolve(folder, name));
    broadcastFoldersOf(deleteUntrackedUploads(getDb(), recordKey, [path]));
  } catch (error) {
    getLogger('ftp-destinations').error(`could not forget that ${name} was sent: ${errorText(error)}`);
  }
}

/** Tells the views of each folder that holds one of the files. */
export function broadcastFoldersOf(paths: readonly string[]): void {
  for (const folder of new Set(paths.map((path) => dirname(path)))) broadcastFolderChanged(folder);
}

function recordRun(
  recordKey: string,
  folder: string,
  names: readonly string[],
  domain: LogDomain,
  what: string,
  sentAs = names,
  size?: number,
): void {
  if (names.length === 0) return;
  try {
    const paths = names.map((name) => placeNow(recordKey, resolve(folder, name)));
    if (isUntrackedAgency(recordKey)) countAsKnown(paths);
    broadcastFoldersOf(insertUntrackedUploads(getDb(), recordKey, paths, 'run', sentAs, size));
  } catch (error) {
    getLogger(domain).error(`could not record ${names.length} ${what}: ${errorText(error)}`);
  }
}
