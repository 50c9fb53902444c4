import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { toWritableMetadata } from '../../../common/library/writable-metadata';
import { errorText } from '../../lib/error-text';
import { inTurns } from '../../lib/in-turns';
import { debugError } from '../../lib/logger/debug-log';
import { isTaggedPicture } from './embedded/embedded-tags';
import { saveForFiles, updateFile } from './embedded/file-updates';
import { getCachedMetadataAny } from './metadata-index';

export const REPLACEABLE_FIELDS = ['title', 'description', 'keywords'] as const;
export type ReplaceableField = (typeof REPLACEABLE_FIELDS)[number];

export interface Replacement {
  /** Taken literally. */
  find: string;
  replace: string;
  fields: readonly ReplaceableField[];
  caseSensitive: boolean;
}

/**
 * Replaces a text in the metadata of the folder's own pictures; tells how many changed. The index is saved
 * first and then the files are written, for which nobody waits.
 */
export async function replaceInFolder(folder: string, replacement: Replacement): Promise<number> {
  const replaced = replacer(replacement);
  let updatedCount = 0;
  for await (const files of inTurns(await picturesIn(folder), FILES_PER_TURN)) {
    for (const file of files) {
      if (replaceInFile(file, replacement.fields, replaced)) updatedCount += 1;
    }
  }
  return updatedCount;
}

const FILES_PER_TURN = 50;

async function picturesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile() && isTaggedPicture(entry.name))
    .map(({ name }) => join(folder, name));
}

/** Nothing is awaited between reading the record and saving it, so that no other save is lost. */
function replaceInFile(
  file: string,
  fields: readonly ReplaceableField[],
  replaced: (text: string) => string,
): boolean {
  const stored = getCachedMetadataAny(file);
  if (!stored) return false;
  const texts = {
    title: fields.includes('title') ? replaced(stored.title) : stored.title,
    description: fields.includes('description') ? replaced(stored.description) : stored.description,
    keywords: fields.includes('keywords') ? stored.keywords.map(replaced) : stored.keywords,
  };
  const isSame =
    texts.title === stored.title &&
    texts.description === stored.description &&
    texts.keywords.every((keyword, at) => keyword === stored.keywords[at]);
  if (isSame) return false;

  const metadata = { ...stored, ...texts };
  // As if the file had changed since, so that the next read asks it for its size and dates again.
  saveForFiles([{ filePath: file, mtime: 0, metadata }]);
  updateFile(file, toWritableMetadata(metadata)).catch((error: unknown) => {
    debugError('files', `search-replace EXIF write failed for ${basename(file)}: ${errorText(error)}`);
  });
  return true;
}

function replacer({ find, replace, caseSensitive }: Replacement): (text: string) => string {
  const literal = find.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  const pattern = new RegExp(literal, caseSensitive ? 'gu' : 'giu');
  // A function, because "$&" in a plain replacement would mean something.
  return (text) => text.replace(pattern, () => replace);
}
