/** What went wrong, as it is told to the person who asked for the work. */
export function errorText(error: unknown): string {
  return (error instanceof Error && error.message) || 'Unknown error';
}

/** For the log: where it went wrong as well. */
export function errorTrace(error: unknown): string {
  return error instanceof Error ? error.stack || error.message : String(error);
}
