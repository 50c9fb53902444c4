import { stat } from 'node:fs/promises';
import { FILE_LEFT_TEXT, type Holder, hasLeft } from '../../../services/storage/moved-files';
import { createUnfinishedCheck, UNFINISHED_TEXT } from '../../transfer/unfinished-files';

const GONE_TEXT = `${FILE_LEFT_TEXT}. Send it again from where it is now`;

/** Told of each file that is not to be uploaded, and why. */
export type OnLeftOut = (path: string, reason: string) => void;

/** For the live feed of the run. */
export function notUploadedText(reason: string): string {
  return `Not uploaded: ${reason}.`;
}

/**
 * A renamed file is not followed, since the run has checked its old name against the portal and knows it by that; and
 * what has taken its path is not the run's.
 */
export async function stillThere(
  holder: Holder,
  paths: readonly string[],
  onLeftOut?: OnLeftOut,
): Promise<string[]> {
  const missing = await Promise.all(paths.map(isMissing));
  const gone = paths.map((path, place) => missing[place] || hasLeft(holder, path));
  for (const [place, path] of paths.entries()) if (gone[place]) onLeftOut?.(path, GONE_TEXT);
  return paths.filter((_, place) => !gone[place]);
}

/**
 * To be asked right before files are handed to a page: Chrome takes the path of a missing file without a word, and the
 * run would wait for an upload that never comes; and of a file that is still being copied in it sends the first part.
 */
export async function stillWhole(
  holder: Holder,
  paths: readonly string[],
  onLeftOut?: OnLeftOut,
): Promise<string[]> {
  const isUnfinished = createUnfinishedCheck(paths);
  const present = await stillThere(holder, paths, onLeftOut);
  const unfinished = await Promise.all(present.map(isUnfinished));
  for (const [place, path] of present.entries()) if (unfinished[place]) onLeftOut?.(path, UNFINISHED_TEXT);
  return present.filter((_, place) => !unfinished[place]);
}

function isMissing(path: string): Promise<boolean> {
  return stat(path).then(
    () => false,
    ({ code }: NodeJS.ErrnoException) => code === 'ENOENT' || code === 'ENOTDIR',
  );
}
