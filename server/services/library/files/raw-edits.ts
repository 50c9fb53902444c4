import { basename, dirname, join } from 'node:path';
import { splitExtension } from '../../../../common/library/file-names';
import { getMediaType, LIBRARY_EXTENSIONS } from '../../../../common/library/media-types';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { pathKey } from '../../../lib/path-key';
import { copyFile, deleteFile, isSameEntry, moveFile, pathExists } from './file-transfer';
import { findAvailablePath } from './free-places';

/*
 * Raw converters store exposure, crop and rating beside a file, and find them by its name only: beside a raw file as
 * NAME.xmp, which all raw files of one name share, and beside any photo with an ending behind its whole name.
 */

const ADDED_ENDINGS = ['.xmp', '.pp3', '.dop'];

const isRaw = (extension: string) => getMediaType(extension) === 'raw';

/** The library does not show the kinds that are added here. Their edits must stay with them all the same. */
const RAW_EXTENSIONS = [
  ...LIBRARY_EXTENSIONS.filter(isRaw),
  ...['.raf', '.pef', '.srw', '.nrw', '.rwl', '.3fr', '.fff', '.iiq', '.x3f', '.gpr', '.crw'],
];

/**
 * To be called when a file has come to its new place, and before another may come to the old one. Never fails: edits that
 * cannot follow stay where they are, and the next file there does not get them. A copy gets a copy of them.
 */
export async function letRawEditsFollow(from: string, to: string, isCopy = false): Promise<void> {
  const follow = async (own: string, place: string, isShared?: (file: string) => Promise<boolean>) => {
    try {
      if (await pathExists(place)) {
        // Perhaps only the letter case of the name or its extension has changed.
        if ((await isSameEntry(own, place)) || (await isShared?.(to))) return;
        const { base, extension } = splitExtension(basename(place));
        await bring(place, await findAvailablePath(dirname(place), `${base}.old${extension}`));
      }
      if (!(await pathExists(own))) return;
      if (isCopy) await copyFile(own, place);
      else if (!(await isShared?.(from))) await bring(own, place);
    } catch (error) {
      debugError('files', `The edits of "${from}" could not follow it to "${to}": ${errorText(error)}`);
    }
  };
  await Promise.all(ADDED_ENDINGS.map((ending) => follow(from + ending, to + ending)));
  if (isRaw(splitExtension(basename(to)).extension)) {
    await follow(withExtension(from, '.xmp'), withExtension(to, '.xmp'), hasOtherRaw);
  }
}

async function hasOtherRaw(file: string): Promise<boolean> {
  const others = RAW_EXTENSIONS.flatMap((extension) => [extension, extension.toUpperCase()])
    .map((extension) => withExtension(file, extension))
    .filter((other) => pathKey(other) !== pathKey(file));
  return (await Promise.all(others.map(pathExists))).includes(true);
}

async function bring(edits: string, place: string): Promise<void> {
  if ((await moveFile(edits, place)) === 'copied') await deleteFile(edits);
}

function withExtension(file: string, extension: string): string {
  return join(dirname(file), splitExtension(basename(file)).base + extension);
}
