import { stat } from 'node:fs/promises';

/** For the live feed of the run. */
export const FILE_GONE_TEXT =
  'Not uploaded: the file was renamed, moved or deleted after the run began. Send it again from where it is now.';

/**
 * To be asked right before files are handed to a page: Chrome takes the path of a missing file without a word, and
 * the run would wait for an upload that never comes. A renamed file is not followed, since the run has checked its
 * old name against the portal and knows it by that.
 */
export async function stillThere(
  paths: readonly string[],
  onGone?: (path: string) => void,
): Promise<string[]> {
  const gone = await Promise.all(paths.map(isGone));
  for (const [place, path] of paths.entries()) if (gone[place]) onGone?.(path);
  return paths.filter((_, place) => !gone[place]);
}

function isGone(path: string): Promise<boolean> {
  return stat(path).then(
    () => false,
    ({ code }: NodeJS.ErrnoException) => code === 'ENOENT' || code === 'ENOTDIR',
  );
}
