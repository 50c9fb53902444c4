import { prepared } from '../../storage/database';
import { storedForm } from '../../storage/stored-paths';
import { knownPicture, markPicture, readPictureMark } from './picture-mark';

/*
 * Another program may have given the name of a photo to the next one, and the records follow their photos some seconds
 * later. Until then what is stored at a path is not for the photo that lies there. But that may also be an edited version,
 * which is to get its texts, and which the index has not seen yet.
 */

const LONGEST_WAIT_MS = 55_000;

/** By path: the picture that its texts are for, and since when another one lies there. */
const awaited = new Map<string, { picture: string; since: number }>();

/**
 * To be asked each time that another picture lies there than the one that the texts are for. Gives the mark of it once it is
 * clear that it is an edited version.
 */
export async function findEdited(filePath: string, picture: string): Promise<string | undefined> {
  const known = awaited.get(filePath);
  if (known?.picture !== picture) awaited.set(filePath, { picture, since: performance.now() });
  else if (performance.now() - known.since > LONGEST_WAIT_MS) {
    const found = await markPicture(filePath);
    // The record may have left during the look.
    if (found && !(await hasMovedHere(filePath, found)) && knownPicture(filePath) === picture) return found;
  }
  return undefined;
}

/** When the texts are written, or at a stop. */
export function forgetAwaited(filePaths: Iterable<string> = [...awaited.keys()]): void {
  for (const path of filePaths) awaited.delete(path);
}

/**
 * Whether the index knows this picture at a place that it has left. To rename a long series may take minutes, and what other
 * programs did while this one was closed is found when somebody opens the folder.
 */
async function hasMovedHere(filePath: string, picture: string): Promise<boolean> {
  const sql = 'SELECT file_path AS path FROM image_metadata WHERE picture = ? AND file_path <> ? LIMIT 20';
  for (const { path } of prepared<{ path: string }>(sql).all(picture, storedForm(filePath))) {
    if ((await readPictureMark(path)) !== picture) return true;
  }
  return false;
}
