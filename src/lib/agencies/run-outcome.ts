export type RunOutcomeKind = 'success' | 'partial' | 'failure' | 'none';

/** How a finished run went, for its mark and colour. */
export function runOutcomeKind({ succeeded, failed }: { succeeded: number; failed: number }): RunOutcomeKind {
  if (failed > 0) return succeeded > 0 ? 'partial' : 'failure';
  return succeeded > 0 ? 'success' : 'none';
}
