/** What went wrong, as it is told to the person who asked for the work. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : 'Unknown error';
}
