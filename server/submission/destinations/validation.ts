import { basename, isAbsolute } from 'node:path';
import { isCsvFtpFormat } from '../../../common/agencies/content-type';
import {
  type DestinationField,
  type DestinationInput,
  type DestinationUploadBody,
  FTP_PROTOCOLS,
  type FtpDestination,
  isValidParallelUploads,
} from '../../../common/agencies/deliveries/destinations';
import { isRecord } from '../../../common/json';
import { MASKED_SENTINEL } from '../../../common/settings-defaults';
import { isInsideWorkspace } from '../../services/sources/workspace-path';

const MAX_NAME_LENGTH = 40;

export type Invalid<Field> = { ok: false; field: Field };
export type Valid<Value> = { ok: true; value: Value };

/** A line break inside a name would end an FTP command and begin another. */
export function hasControlCharacter(text: string): boolean {
  return [...text].some((character) => character < ' ' || character === '\x7f');
}

function isCleanText(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && !hasControlCharacter(value);
}

/** The cleaned form, or its first bad field. `others` are all destinations but the one that is edited. */
export function validateDestinationInput(
  input: Partial<Record<DestinationField, unknown>>,
  others: readonly FtpDestination[],
  isCreation: boolean,
): Valid<DestinationInput> | Invalid<DestinationField> {
  const invalid = (field: DestinationField) => ({ ok: false, field }) as const;
  const { host, port, username, parallelUploads } = input;

  const name = typeof input.name === 'string' ? input.name.trim() : '';
  if (!isCleanText(name) || name.length > MAX_NAME_LENGTH) return invalid('name');
  if (others.some((other) => String(other.name).toLowerCase() === name.toLowerCase())) return invalid('name');
  const protocol = FTP_PROTOCOLS.find((known) => known === input.protocol);
  if (!protocol) return invalid('protocol');
  if (!isCleanText(host) || /[\s/:]/.test(host)) return invalid('host');
  if (typeof port !== 'number' || !Number.isInteger(port) || port < 1 || port > 65535) return invalid('port');
  if (!isCleanText(username) || username.trim() === '') return invalid('username');
  const value: DestinationInput = { name, protocol, host, port, username: username.trim() };

  const { password } = input;
  if (isCreation || (password !== undefined && password !== MASKED_SENTINEL)) {
    // A keystroke in a masked field sends the placeholder with one more character.
    if (!isCleanText(password) || password.includes(MASKED_SENTINEL)) return invalid('password');
    value.password = password;
  }
  if (parallelUploads !== undefined) {
    if (!isValidParallelUploads(parallelUploads)) return invalid('parallelUploads');
    value.parallelUploads = parallelUploads;
  }
  return { ok: true, value };
}

/** Keeps every run inside the user's library. */
export function parseUploadBody({
  folder,
  files,
  remoteDir,
  csv = null,
}: Record<string, unknown>):
  | Valid<DestinationUploadBody>
  | (Invalid<keyof DestinationUploadBody> & { message: string }) {
  const invalid = (field: keyof DestinationUploadBody, message: string) =>
    ({ ok: false, field, message }) as const;

  if (!isCleanText(folder) || !isAbsolute(folder)) {
    return invalid('folder', "'folder' must be an absolute local folder.");
  }
  if (!Array.isArray(files) || files.length === 0) {
    return invalid('files', "'files' must be a non-empty list of file names.");
  }
  if (!files.every(isPlainName)) {
    return invalid('files', "Every entry in 'files' must be a plain file name inside 'folder'.");
  }
  if (new Set(files).size < files.length)
    return invalid('files', "'files' names the same file more than once.");
  if (!isInsideWorkspace(folder)) return invalid('folder', "'folder' is not inside a workspace.");
  if (!isCleanText(remoteDir) || !remoteDir.startsWith('/')) {
    const rule = 'must be an absolute remote folder (starting with /), with no control characters.';
    return invalid('remoteDir', `'remoteDir' ${rule}`);
  }
  const value = { folder, files: [...files], remoteDir, csv: null };
  if (csv === null) return { ok: true, value };
  if (!isRecord(csv) || !isCsvFtpFormat(csv.format)) {
    return invalid('csv', "'csv.format' is not a CSV format a destination can take.");
  }
  return { ok: true, value: { ...value, csv: { format: csv.format } } };
}

/** With a backslash in it, a name is a path on Windows alone. */
function isPlainName(name: unknown): name is string {
  return isCleanText(name) && !/^\.{1,2}$/.test(name) && basename(name) === name;
}
