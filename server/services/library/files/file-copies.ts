import { basename, join, resolve } from 'node:path';
import { splitExtension } from '../../../../common/library/file-names';
import { isMetadataReady } from '../../../../common/library/metadata-text';
import type { FileCopyResult } from '../../../../common/library/operation-results';
import type { MetadataEdit } from '../../../../common/library/records';
import { toWritableMetadata } from '../../../../common/library/writable-metadata';
import { errorText } from '../../../lib/error-text';
import { withFileLock } from '../../../lib/turns/file-lock';
import { emptyMetadata } from '../../metadata/embedded/embedded-import';
import { FILE_FIELDS } from '../../metadata/embedded/text-tags';
import { resolveImageFlags } from '../../metadata/folder-flags';
import { saveMetadataEdit } from '../../metadata/metadata-edits';
import { getEditableMetadata } from '../../metadata/metadata-index';
import { isInsideWorkspace } from '../../sources/workspace-path';
import { copyDoubt } from '../../status-controller/replaced-files';
import { placeOfLastToLeave, rememberCopy } from '../../storage/moved-files';
import { lookAtClips } from '../watch/backfill';
import { followAtOnce } from '../watch/file-changes';
import { copyFile, deleteFile, isTaken, pathExists } from './file-transfer';
import { arriveAt, isFreePlace } from './free-places';
import { letRawEditsFollow } from './raw-edits';

/** Copies files into a folder, each under a free name. The index learns of most from the watcher. */
export async function copyFiles(files: readonly string[], folder: string): Promise<FileCopyResult> {
  const result: FileCopyResult = { copied: [], errors: [] };
  for (const file of files) {
    try {
      if (!isInsideWorkspace(file)) throw new Error('Not within a registered workspace');
      result.copied.push(await copyInto(folder, resolve(file)));
    } catch (error) {
      result.errors.push({ file, error: errorText(error) });
    }
  }
  return result;
}

async function copyInto(folder: string, file: string): Promise<string> {
  const target = await copyToFreeName(folder, file);
  await copyMarks(file, target).catch(async (error) => {
    // It would go to the agencies as an ordinary photo.
    await deleteFile(target);
    throw error;
  });
  await letRawEditsFollow(file, target, true);
  return target;
}

/** Gives a copy what agencies must hear of the picture wherever it lies. Its texts are its own. */
export async function copyMarks(file: string, copy: string): Promise<void> {
  await saveForCopy(file, copy, marksOf(file));
}

const TEXTS = [...FILE_FIELDS, 'category', 'category2'] as const;

/**
 * The same for a changed copy of a clip, with the texts, which for clips only the index has. Those of an earlier copy in
 * its place stay, for they may have been corrected.
 */
export async function copyMarksAndTexts(video: string, copy: string): Promise<void> {
  // Auto describes no copy that has texts.
  rememberCopy(copy);
  // Making the copy took a while, in which the clip may have got another name.
  await followAtOnce([video]);
  const clip = (await pathExists(video)) ? video : (placeOfLastToLeave(video) ?? video);
  // It may have come a moment ago, in the place of the one whose texts these are. Only a look tells when the copy was taken.
  await lookAtClips([clip, copy]);
  const texts = toWritableMetadata(getEditableMetadata(clip) ?? emptyMetadata());
  const earlier = getEditableMetadata(copy);
  // What a complete one lacks was taken out.
  const isOpen = !earlier || !isMetadataReady(earlier, 1);
  const lacking = TEXTS.filter((field) => isOpen && texts[field].length > 0 && !earlier?.[field]?.length);
  const found = Object.fromEntries(lacking.map((field) => [field, texts[field]]));
  await saveForCopy(clip, copy, { ...marksOf(clip), ...found });
}

async function saveForCopy(file: string, copy: string, edit: MetadataEdit): Promise<void> {
  if (Object.keys(edit).length === 0) return;
  await saveMetadataEdit(copy, edit, { isWhole: false });
  copyDoubt(file, copy);
}

/** Some of it may be its folder's type so far, and a folder for ordinary photos hides the file's own marks. */
function marksOf(file: string): MetadataEdit {
  const own = getEditableMetadata(file) ?? emptyMetadata();
  const shown = resolveImageFlags(file);
  const { editorial, aiGenerated } = shown.editorial || shown.aiGenerated ? shown : own;
  const { illustration } = shown;
  const { mature, modelRelease, adobeReleaseTitles, shutterReleases, gettyReleaseDocs } = own;
  return {
    // Together, since they exclude each other, and the new folder gives its files one of them.
    ...((editorial || aiGenerated) && { editorial, aiGenerated }),
    ...(illustration && { illustration }),
    ...(mature && { mature }),
    ...(modelRelease && { modelRelease, adobeReleaseTitles, shutterReleases, gettyReleaseDocs }),
  };
}

async function copyToFreeName(folder: string, file: string): Promise<string> {
  for (;;) {
    const target = await findCopyPath(folder, basename(file));
    try {
      // Metadata that is just being written would make the file change under the copy.
      await arriveAt(target, () => withFileLock(file, () => copyFile(file, target)));
      rememberCopy(target);
      return target;
    } catch (error) {
      // Another request can take a free name first; then the next one is looked for.
      if (!isTaken(error)) throw error;
    }
  }
}

/** The name itself, then with "_copy", "_copy_2" and so on. */
async function findCopyPath(folder: string, name: string): Promise<string> {
  const { base, extension } = splitExtension(name);
  let path = join(folder, name);
  for (let count = 1; !(await isFreePlace(path)); count++) {
    path = join(folder, `${base}_copy${count > 1 ? `_${count}` : ''}${extension}`);
  }
  return path;
}
