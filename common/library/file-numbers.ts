/** By full path: the number that each file had when the user chose it. */
export type FileNumbers = Readonly<Record<string, number>>;

/**
 * Goes with the body of every request for files that somebody has chosen. Where one of them has left its path since,
 * the server refuses the request, or goes on without that file.
 */
export interface ChosenFiles {
  numbers?: FileNumbers;
}
