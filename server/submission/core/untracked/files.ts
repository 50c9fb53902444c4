import { stat, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { type Holder, placeNow } from '../../../services/storage/moved-files';
import { safeCsvBase, timestampedCsvName } from '../../csv/csv-file-names';
import { findUnfinished, UNFINISHED_TEXT } from '../../transfer/unfinished-files';
import { type Emit, emitFile } from '../run-voice';

/** The files of an untracked run are plain names in one folder. Their metadata is read by `readCsvMetadata`. */

/** Sorts out the files that the agency does not take, each with a line in the feed. */
export function leaveOutUnsupported(
  names: readonly string[],
  isSupported: (name: string) => boolean,
  reason: string,
  emit: Emit,
): { supported: string[]; unsupported: string[] } {
  const unsupported = names.filter((name) => !isSupported(name));
  for (const name of unsupported) emitFile(emit, name, 'skipped', { error: reason });
  return { supported: names.filter(isSupported), unsupported };
}

/** Of a file that has an upload record: the agency would take it a second time, and may only be slow to list it. */
export const MARKED_REASON =
  'marked as uploaded, so not sent again — if it never appears there, use Clear Uploaded to send it';

/** Of a file that the agency has, or will have, under the name that it had then. */
export function sentAsText(name: string): string {
  return `an earlier upload began as ${name}, before it was renamed — not sent again; send it later only if the agency does not list that name`;
}

export const localFileSize = async (path: string) => (await stat(path)).size;

/** The sizes by name, in the order given. A file that cannot be read, or not yet, is told of and has none. */
export async function readSizes(
  folder: string,
  names: readonly string[],
  onUnreadable: (name: string, error: unknown) => void,
): Promise<Map<string, number>> {
  const sizes = new Map<string, number>();
  const unfinished = new Set(await findUnfinished(folder, names));
  for (const name of names) {
    try {
      if (unfinished.has(name)) throw new Error(UNFINISHED_TEXT);
      sizes.set(name, await localFileSize(resolve(folder, name)));
    } catch (error) {
      onUnreadable(name, error);
    }
  }
  return sizes;
}

/** Keeps a copy of a run's CSV beside the media, and gives its path. */
export async function writeRunCsv(
  holder: Holder,
  folder: string,
  suffix: string,
  body: string,
  now?: Date,
): Promise<string> {
  const path = resolve(placeNow(holder, folder), timestampedCsvName(safeCsvBase(folder), suffix, now));
  await writeFile(path, body);
  return path;
}
