import { stat } from 'node:fs/promises';
import { FILE_LEFT_TEXT, type Holder, hasLeft } from '../../../services/storage/moved-files';

/** For the live feed of the run. */
export const FILE_GONE_TEXT = `Not uploaded: ${FILE_LEFT_TEXT}. Send it again from where it is now.`;

/**
 * To be asked right before files are handed to a page: Chrome takes the path of a missing file without a word, and
 * the run would wait for an upload that never comes. A renamed file is not followed, since the run has checked its
 * old name against the portal and knows it by that; and what has taken its path is not the run's.
 */
export async function stillThere(
  holder: Holder,
  paths: readonly string[],
  onGone?: (path: string) => void,
): Promise<string[]> {
  const missing = await Promise.all(paths.map(isMissing));
  const gone = paths.map((path, place) => missing[place] || hasLeft(holder, path));
  for (const [place, path] of paths.entries()) if (gone[place]) onGone?.(path);
  return paths.filter((_, place) => !gone[place]);
}

function isMissing(path: string): Promise<boolean> {
  return stat(path).then(
    () => false,
    ({ code }: NodeJS.ErrnoException) => code === 'ENOENT' || code === 'ENOTDIR',
  );
}
