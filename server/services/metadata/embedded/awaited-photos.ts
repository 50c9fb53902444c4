import { prepared } from '../../storage/database';
import { storedForm } from '../../storage/stored-paths';
import { knownPicture, readPictureMark } from './picture-mark';

/*
 * Another program may have given the name of a photo to the next one, and the records follow their photos some seconds
 * later. Until then what is stored at a path is not for the photo that lies there. But that may also be an edited version,
 * which is to get its texts, and which the index has not seen yet.
 */

const LONGEST_WAIT_MS = 55_000;

interface Awaited {
  picture: string;
  since: number;
  isEdited?: boolean;
}

/** By path. */
const awaited = new Map<string, Awaited>();

/** What has to lie at the path before it gets the texts of its record. Nothing when any picture may. */
export function pictureToFind(filePath: string): string | undefined {
  const picture = knownPicture(filePath);
  const known = awaited.get(filePath);
  return known?.isEdited && known.picture === picture ? undefined : picture;
}

/** To be told each time that another one lies there. */
export async function awaitPicture(filePath: string, picture: string): Promise<void> {
  const known = awaited.get(filePath);
  if (known?.picture !== picture) awaited.set(filePath, { picture, since: performance.now() });
  else if (performance.now() - known.since > LONGEST_WAIT_MS) {
    known.isEdited = !(await hasMovedHere(filePath));
  }
}

/** When the texts are written, or at a stop. */
export function forgetAwaited(filePaths: Iterable<string> = [...awaited.keys()]): void {
  for (const path of filePaths) awaited.delete(path);
}

/**
 * Whether the index knows what lies there at a place that it has left. To rename a long series may take minutes. Also when
 * nobody can tell.
 */
async function hasMovedHere(filePath: string): Promise<boolean> {
  const picture = await readPictureMark(filePath);
  if (!picture) return true;
  const sql = 'SELECT file_path AS path FROM image_metadata WHERE picture = ? AND file_path <> ? LIMIT 20';
  for (const { path } of prepared<{ path: string }>(sql).all(picture, storedForm(filePath))) {
    if ((await readPictureMark(path)) !== picture) return true;
  }
  return false;
}
