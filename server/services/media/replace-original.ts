import { constants, type Stats } from 'node:fs';
import { access, chmod, chown, realpath, rename, stat } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { copyFinderMarks } from '../../lib/finder-marks';
import { isGone } from '../../lib/is-gone';
import { reachDisk } from '../../lib/reach-disk';
import { withRelease } from '../../lib/rename-with-release';
import { lookAndRename, type Original } from './look-and-rename';

export type FileState = Pick<Stats, 'size' | 'mtimeMs'>;

/** Where a link leads. Some virtual drives of Windows know no links, and fail when they are asked. */
export async function realPlace(filePath: string): Promise<string> {
  return realpath(filePath).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'EISDIR') return filePath;
    throw error;
  });
}

/** A renaming would not ask. */
export async function assertWritable(filePath: string, { mode }: Stats): Promise<void> {
  if ((mode & 0o222) === 0) throw new Error('The file is read-only');
  await access(filePath, constants.W_OK).catch((error) => {
    // As Finder calls it.
    throw error.code === 'EPERM' ? new Error('The file is locked') : error;
  });
}

/** The code of errors where another file seems to lie in the place than the one that was meant. */
export const EXCHANGED = 'EXCHANGED';

/**
 * Puts a result in the place of the file that it was made from, which was `original` then. Fails when that has been
 * moved or deleted since, for it must not come back; and when it has changed, for the change would be lost. Gives what
 * is known of the new file.
 */
export async function replaceOriginalFile(draft: string, filePath: string, original: Stats): Promise<Stats> {
  const result = await copyPermissions(draft, original);
  await reachDisk(draft);
  await takePlaceOf(filePath, draft, original);
  return result;
}

/** The last step of it. Whoever has made the draft has seen to it that it is on the disk. */
export async function takePlaceOf(filePath: string, draft: string, original: Original): Promise<void> {
  await copyFinderMarks(filePath, draft);
  let isRefused = false;
  const replace = () =>
    lookAndRename(filePath, original, draft).catch((error) => {
      isRefused ||= error.syscall === 'rename';
      throw error;
    });
  const differing = await withRelease(filePath, replace).catch(async (error) => {
    // Linux may delete a photo on a Windows share, instead of replacing it, because a program has it open. The draft is
    // all that is left then, so it gets a name of its own. Where only the look has failed, the photo has moved.
    const { dir, name, ext } = parse(filePath);
    const ownPlace = join(dir, `${name}_${Date.now()}${ext}`);
    const mayBeLost = isRefused && (error.code === 'ENOENT' || (await isGone(filePath)));
    if (mayBeLost) await rename(draft, ownPlace).catch(() => {});
    throw error;
  });
  refuseOther(differing);
}

export async function assertUnchanged(filePath: string, original: Original): Promise<void> {
  refuseOther(await lookAndRename(filePath, original));
}

function refuseOther(differing: readonly string[]): void {
  if (differing.length === 0) return;
  const code = String(differing) === 'number' ? EXCHANGED : 'EBUSY';
  throw Object.assign(new Error('Another program has changed the file meanwhile'), { code });
}

/** As far as it goes: memory cards and some shares have neither owners nor modes. */
export async function copyPermissions(draft: string, { uid, gid, mode }: Stats): Promise<Stats> {
  const result = await stat(draft);
  // Mostly it has them already, and these would take as long as the rest.
  if (result.uid !== uid || result.gid !== gid) {
    // Only the system's owner may give a file to another person. The group still lets others open it.
    await chown(draft, uid, gid).catch(() => chown(draft, result.uid, gid).catch(() => {}));
  }
  if ((result.mode ^ mode) & 0o777) await chmod(draft, mode & 0o777).catch(() => {});
  return result;
}
