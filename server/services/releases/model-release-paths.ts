/* The library lies beside the database: one folder for each model, with the portrait and every document. */
import { join } from 'node:path';
import { twoDigits } from '../../../common/local-time';
import { getAppDataDir } from '../../lib/app-data-dir';
import { cleanName } from '../../lib/usable-names';

const FALLBACK_FOLDER_BASE = 'Model';
const LAST_FOLDER_NUMBER = 999;

export function getReleasesRoot(): string {
  return join(getAppDataDir(), 'releases');
}

export function getModelFolder(folderName: string): string {
  return join(getReleasesRoot(), folderName);
}

export function resolveReleasePath(folderName: string, fileName: string): string {
  return join(getModelFolder(folderName), fileName);
}

/** One set for all platforms, so that a model has the same names on every machine. Any script may stay. */
export function withoutRefusedCharacters(text: string): string {
  return [...text].filter((character) => character >= ' ' && !'\\/:*?"<>|'.includes(character)).join('');
}

/** The beginning of a text that fits into so many bytes. Most file systems take names of 255, 85 Chinese characters. */
export function cutToBytes(text: string, bytes: number): string {
  const characters = [...text];
  let size = Buffer.byteLength(text);
  while (size > bytes) size -= Buffer.byteLength(characters.pop()!);
  return characters.join('');
}

/** Leaves room for a number, and for what the system adds to the names of copies. */
const FOLDER_NAME_BYTES = 240;

function sanitiseFolderSegment(text: string): string {
  const segment = cutToBytes(withoutRefusedCharacters(text).replace(/\s+/g, ''), FOLDER_NAME_BYTES);
  // The stored name must agree with the folder on every machine.
  return cleanName(segment, 'win32');
}

export function deriveFolderName(fullLegalName: string, isTaken: (candidate: string) => boolean): string {
  const base = sanitiseFolderSegment(fullLegalName) || FALLBACK_FOLDER_BASE;
  for (let number = 1; number <= LAST_FOLDER_NUMBER; number++) {
    const candidate = number === 1 ? base : base + twoDigits(number);
    if (!isTaken(candidate)) return candidate;
  }
  throw new Error(`Cannot derive a free folder name for "${fullLegalName}"`);
}

/** A name that cannot lead out of its folder. */
export function isPlainFileName(name: string): boolean {
  return !['', '.', '..'].includes(name) && !/[\\/\0]/.test(name);
}
