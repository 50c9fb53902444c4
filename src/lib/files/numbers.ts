import { FILE_LEFT_CODE } from '../../../common/api-error';
import type { FileNumbers } from '../../../common/library/file-numbers';
import type { EnrichedFile } from '../../../common/library/records';
import { ServerError } from '../client/api';

/** A file as the user chose it. Only its number tells whether another one has taken its path since. */
export type ChosenFile = Pick<EnrichedFile, 'path' | 'number'>;

/** What a request for these files sends as `numbers`. */
export function numbersOf(files: readonly ChosenFile[]): FileNumbers | undefined {
  const numbers: Record<string, number> = {};
  for (const { path, number } of files) if (number !== undefined) numbers[path] = number;
  return Object.keys(numbers).length > 0 ? numbers : undefined;
}

/** The same for a request that is about some of the chosen files. */
export function numbersAmong(paths: readonly string[], numbers: FileNumbers = {}): FileNumbers | undefined {
  return numbersOf(paths.map((path) => ({ path, number: numbers[path] })));
}

/** The name of the file because of which the server has refused a whole request. */
export function leftFileIn(error: unknown): string | undefined {
  return error instanceof ServerError && error.code === FILE_LEFT_CODE
    ? String(error.params?.name)
    : undefined;
}
