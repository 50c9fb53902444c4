import {
  type FolderShootData,
  folderShootDateOverride,
  SHOOT_DATE_AUTO_KEY,
  SHOOT_DATE_KEY,
} from '../../../../common/library/shoot-date';
import { normalizePath } from '../../../../common/paths';
import { keyLines, readFolderText } from '../folder-data';

/** The typed date of a folder, or null when its files speak for themselves. */
export type FolderOverrideReader = (folderPath: string) => Promise<Date | null>;

/**
 * Reads each folder's data.txt once. To be made anew for every batch or request, so that it never answers with
 * what the user has changed since.
 */
export function createFolderOverrideReader(): FolderOverrideReader {
  const overrides = new Map<string, Promise<Date | null>>();
  return (folderPath) => {
    const key = normalizePath(folderPath);
    let override = overrides.get(key);
    if (!override) {
      override = readFolderShootData(folderPath).then((data) => folderShootDateOverride(data));
      overrides.set(key, override);
    }
    return override;
  };
}

/** Never fails: a folder whose file cannot be read has no typed date. An empty line does not clear a date. */
export async function readFolderShootData(folderPath: string): Promise<FolderShootData> {
  const data: FolderShootData = {};
  for (const [key, value] of keyLines(await readFolderText(folderPath).catch(() => ''))) {
    if (value && (key === SHOOT_DATE_KEY || key === SHOOT_DATE_AUTO_KEY)) data[key] = value;
  }
  return data;
}
