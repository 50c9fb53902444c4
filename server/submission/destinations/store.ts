import { randomInt } from 'node:crypto';
import {
  DESTINATION_ID_RE,
  type DestinationField,
  type DestinationUploadBody,
  type FtpDestination,
  isValidParallelUploads,
  PARALLEL_UPLOADS_DEFAULT,
} from '../../../common/agencies/deliveries/destinations';
import { isRecord, parseList } from '../../../common/json';
import {
  FTP_DEST_PASSWORD_PREFIX,
  FTP_DEST_RETIRED_IDS_KEY,
  FTP_DESTINATIONS_KEY,
  SETTINGS_DEFAULTS,
} from '../../../common/settings-defaults';
import {
  broadcastFoldersOf,
  countDestinationRecords,
  deleteDestinationRecords,
} from '../../services/status-controller/upload-records';
import { getDb } from '../../services/storage/database';
import { deleteSetting, getLockedKeys, getSetting, setSetting } from '../../services/storage/settings';
import { forgetHostKey } from '../transfer/sftp/host-keys';
import { type Invalid, type Valid, validateDestinationInput } from './validation';

/* The destinations and their passwords, in the settings table. Nothing is cached, so a rollback leaves no trace. */

const ID_LENGTH = 10;
const MOST_RUNS = 10;

type SavedDestination = Valid<FtpDestination> | Invalid<DestinationField>;

/** In the order of their creation. A damaged list reads as what is left of it. */
export function readDestinations(): FtpDestination[] {
  return readList()
    .filter((item) => isRecord(item) && typeof item.id === 'string' && DESTINATION_ID_RE.test(item.id))
    .map((item) => item as FtpDestination)
    .map((destination) =>
      isValidParallelUploads(destination.parallelUploads)
        ? destination
        : { ...destination, parallelUploads: PARALLEL_UPLOADS_DEFAULT },
    );
}

export function getDestination(id: string): FtpDestination | null {
  return readDestinations().find((destination) => destination.id === id) ?? null;
}

export function getDestinationPassword(id: string): string | null {
  return getSetting(passwordKey(id)) || null;
}

/** Also when it is locked for now. */
export function hasDestinationPassword(id: string): boolean {
  return getDestinationPassword(id) !== null || getLockedKeys().includes(passwordKey(id));
}

/** How many files are recorded as sent there. */
export function countRecords(id: string): number {
  return countDestinationRecords(getDb(), id);
}

/** How many destinations may upload at the same time. */
export function readMaxRuns(): number {
  const stored = getSetting('ftpDestMaxRuns')?.trim() ?? '';
  const limit = Number(/^-?\d+$/.test(stored) ? stored : SETTINGS_DEFAULTS.ftpDestMaxRuns);
  return Math.min(Math.max(limit, 1), MOST_RUNS);
}

export function createDestination(input: Record<string, unknown>): SavedDestination {
  const list = readDestinations();
  const checked = validateDestinationInput(input, list, true);
  if (!checked.ok) return checked;
  const { password, ...fields } = checked.value;
  const destination = { id: newId(list), parallelUploads: PARALLEL_UPLOADS_DEFAULT, ...fields };
  save([...list, destination], destination, password);
  return { ok: true, value: destination };
}

/** Saving is also how the user accepts a new host key of the server. */
export function updateDestination(current: FtpDestination, input: Record<string, unknown>): SavedDestination {
  const others = readDestinations().filter(({ id }) => id !== current.id);
  const checked = validateDestinationInput(input, others, false);
  if (!checked.ok) return checked;
  const { password, ...fields } = checked.value;
  const destination = { ...current, ...fields };
  if (destination.protocol === 'sftp') forgetHostKey(destination);
  save(listWith(destination), destination, password);
  return { ok: true, value: destination };
}

/** Remembers the choices of an upload for the next one. */
export function saveUploadPrefs(current: FtpDestination, { remoteDir, csv }: DestinationUploadBody): void {
  const format = csv?.format ?? current.csv?.format;
  writeList(listWith({ ...current, lastFolder: remoteDir, csv: format && { on: csv !== null, format } }));
}

/** Removes it with its password and its upload records, or nothing at all. Gives the number of records. */
export function deleteDestination(id: string): number {
  const db = getDb();
  const paths = db.transaction(() => {
    writeList(readDestinations().filter((destination) => destination.id !== id));
    deleteSetting(passwordKey(id));
    setSetting(FTP_DEST_RETIRED_IDS_KEY, [...retiredIds(), id].join(','));
    return deleteDestinationRecords(db, id);
  })();
  broadcastFoldersOf(paths);
  return paths.length;
}

function save(list: FtpDestination[], { id }: FtpDestination, password: string | undefined): void {
  getDb().transaction(() => {
    writeList(list);
    if (password !== undefined) setSetting(passwordKey(id), password);
  })();
}

function listWith(changed: FtpDestination): FtpDestination[] {
  return readDestinations().map((destination) => (destination.id === changed.id ? changed : destination));
}

function readList(): unknown[] {
  return parseList(getSetting(FTP_DESTINATIONS_KEY)) ?? [];
}

function writeList(list: FtpDestination[]): void {
  setSetting(FTP_DESTINATIONS_KEY, JSON.stringify(list));
}

function passwordKey(id: string): string {
  return FTP_DEST_PASSWORD_PREFIX + id;
}

function retiredIds(): string[] {
  return (getSetting(FTP_DEST_RETIRED_IDS_KEY) ?? '').split(',').filter((id) => id !== '');
}

/** Never one that was issued before: a password or record left over must not attach itself to a new destination. */
function newId(list: readonly FtpDestination[]): string {
  const id = Array.from({ length: ID_LENGTH }, () => randomInt(36).toString(36)).join('');
  const wasIssued =
    list.some((destination) => destination.id === id) ||
    retiredIds().includes(id) ||
    getSetting(passwordKey(id)) !== null ||
    countRecords(id) > 0;
  return wasIssued ? newId(list) : id;
}
