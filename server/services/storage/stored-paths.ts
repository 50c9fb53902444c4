import { normalize } from 'node:path';

/**
 * The platform's own spelling of a path. The key column ignores the case of A to Z but not separators, so a
 * request that writes slashes on Windows would otherwise get a second row for the same file.
 */
export function storedForm(filePath: string): string {
  return normalize(filePath);
}

/** The form in which the index compares names and paths: it ignores the case of A to Z only. */
export function rowForm(path: string): string {
  return path.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
}

/**
 * Which rows of a path column lie under a folder. The index may hold a path in either separator form, so
 * both are looked for. Ranges instead of LIKE: they are served by the column's index, follow its NOCASE
 * collation, and know no wildcards, so an underscore in a folder's name matches only itself.
 */
export function underFolder(column: string): string {
  return `(
    (${column} > @slashForm AND ${column} < @slashEnd) OR
    (${column} > @backslashForm AND ${column} < @backslashEnd)
  )`;
}

export const UNDER_FOLDER = underFolder('file_path');

/** To be added to `UNDER_FOLDER`: the file lies in the folder itself, not deeper. */
export const DIRECTLY_IN_FOLDER = `CASE
  WHEN file_path > @slashForm AND file_path < @slashEnd
  THEN instr(substr(file_path, length(@slashForm) + 1), '/') = 0
  ELSE instr(substr(file_path, length(@backslashForm) + 1), '\\') = 0
END`;

export interface FolderBounds {
  slashForm: string;
  slashEnd: string;
  backslashForm: string;
  backslashEnd: string;
}

/** The values to bind. Each end is the folder followed by the character after its separator. */
export function folderBounds(folderPath: string): FolderBounds {
  const folder = folderPath.replace(/[\\/]+$/, '');
  const slashes = folder.replaceAll('\\', '/');
  const backslashes = folder.replaceAll('/', '\\');
  return {
    slashForm: `${slashes}/`,
    slashEnd: `${slashes}0`,
    backslashForm: `${backslashes}\\`,
    backslashEnd: `${backslashes}]`,
  };
}
