/** Full, write-protected, failing or damaged. Not one that another program only keeps busy. */
const LOST = /^SQLITE_(FULL|READONLY|IOERR|CANTOPEN|CORRUPT|NOTADB)/;

/** Whether no text can be stored any more: the model would be asked, and perhaps paid, for nothing. */
export function isIndexLost(error: unknown): boolean {
  return LOST.test(String((error as NodeJS.ErrnoException | null)?.code));
}
