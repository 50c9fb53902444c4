import { dirname, resolve } from 'node:path';
import type { FolderFlags } from '../../../../common/library/records';
import {
  batchGetFolderFlags,
  batchSetFolderImageFlag,
  batchSetFolderImageFlagDirectOnly,
  clearConflictingFlag,
  type FolderFlagColumn,
  getFolderFlags,
  type ImageFlagColumn,
  resolveContentTypeGroup,
  setFolderFlag,
} from '../../metadata/folder-flags';
import { getDb } from '../../storage/database';
import { listFolderTree, readSubfolders } from './folder-browser';

/** Gives whole trees of folders a content type, and their files with them. */

/** As the page names them. "default" takes every type away. */
export const FOLDER_TYPES = ['default', 'commercial', 'editorial', 'ai-generated', 'illustration'] as const;
export type FolderType = (typeof FOLDER_TYPES)[number];

interface TypingResult {
  updatedFolders: number;
  /** The indexed files that were reached, changed or not. */
  updatedImages: number;
}

/** The types of the folders and of those directly in them. */
export async function readTypesWithSubfolders(
  folders: readonly string[],
): Promise<Record<string, FolderFlags>> {
  const subfolders = await Promise.all(folders.map(subfoldersOf));
  const paths = [...folders, ...subfolders.flat()];
  // Inherited types are written down for each folder: a commit for each would wait for the disk every time.
  const flags = getDb().transaction(() => batchGetFolderFlags(paths))();
  return Object.fromEntries(
    paths.flatMap((path) => {
      const own = flags.get(path);
      return own ? [[path, own]] : [];
    }),
  );
}

/** `recursive` matters for "default" only: the other types always reach the whole tree. */
export async function setFolderType(
  folderPath: string,
  type: FolderType,
  value: boolean,
  recursive: boolean,
): Promise<TypingResult> {
  const root = resolve(folderPath);
  if (type === 'default' && !recursive) {
    return inOneCommit(() =>
      clearTypes([root], (flag) => batchSetFolderImageFlagDirectOnly(root, flag, false)),
    );
  }
  const folders = await listFolderTree(root);
  return inOneCommit(() => {
    if (type === 'default') return clearTypes(folders, (flag) => batchSetFolderImageFlag(root, flag, false));
    if (type === 'commercial') return setCommercial(root, folders, value);
    return setFileType(root, folders, type === 'ai-generated' ? 'ai_generated' : type, value);
  });
}

/** Gives a folder and everything in it the type of the folder that it lies in. */
export async function takeTypeOfParent(folderPath: string): Promise<void> {
  const group = resolveContentTypeGroup(getFolderFlags(dirname(folderPath)));
  await setFolderType(folderPath, 'default', true, true);
  if (group !== 'default')
    await setFolderType(folderPath, group === 'ai' ? 'ai-generated' : group, true, true);
}

function clearTypes(folders: readonly string[], clearFiles: (flag: ImageFlagColumn) => number): TypingResult {
  setOnAll(folders, ['commercial', 'editorial', 'ai_generated', 'illustration'], false);
  const updatedImages = clearFiles('editorial');
  clearFiles('ai_generated');
  clearFiles('illustration');
  return { updatedFolders: folders.length, updatedImages };
}

/** Files have no mark for it: a commercial file is one that is neither editorial nor AI-generated. */
function setCommercial(root: string, folders: readonly string[], value: boolean): TypingResult {
  setOnAll(folders, ['commercial'], value);
  if (!value) return { updatedFolders: folders.length, updatedImages: 0 };
  setOnAll(folders, ['editorial', 'ai_generated'], false);
  const updatedImages = batchSetFolderImageFlag(root, 'editorial', false);
  batchSetFolderImageFlag(root, 'ai_generated', false);
  return { updatedFolders: folders.length, updatedImages };
}

function setFileType(
  root: string,
  folders: readonly string[],
  flag: ImageFlagColumn,
  value: boolean,
): TypingResult {
  setOnAll(folders, [flag], value);
  const updatedImages = batchSetFolderImageFlag(root, flag, value);
  const rival = clearConflictingFlag(flag, value);
  if (rival && rival !== 'commercial') {
    setOnAll(folders, [rival, 'commercial'], false);
    batchSetFolderImageFlag(root, rival, false);
  }
  return { updatedFolders: folders.length, updatedImages };
}

function setOnAll(folders: readonly string[], flags: readonly FolderFlagColumn[], value: boolean): void {
  for (const folder of folders) {
    for (const flag of flags) setFolderFlag(folder, flag, value);
  }
}

/** One wait for the disk instead of one for each folder; and a failure leaves no half-typed tree. */
function inOneCommit<Result>(write: () => Result): Result {
  return getDb().transaction(write)();
}

async function subfoldersOf(folder: string): Promise<string[]> {
  const entries = await readSubfolders(folder).catch(() => []);
  return entries.map((entry) => entry.path);
}
