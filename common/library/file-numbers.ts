/** By full path: the number that each file had when the user chose it. */
export type FileNumbers = Readonly<Record<string, number>>;

/**
 * Goes with the body of every request for files that somebody has chosen. The server refuses it when another file has
 * taken one of the paths since.
 */
export interface ChosenFiles {
  numbers?: FileNumbers;
}
