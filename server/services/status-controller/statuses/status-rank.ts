/** The first is what is written today; the others stand in older rows. */
export const SUBMITTED_STATUSES: ReadonlySet<string> = new Set(['submitted', 'completed', 'stamped']);

const RANKS = new Map([
  ['new', 1],
  ['uploaded', 2],
  ['failed', 2],
  ...[...SUBMITTED_STATUSES].map((status) => [status, 3] as const),
]);

/** How far a submission has come: 0 none, 1 new, 2 uploaded or failed, 3 submitted. */
export function statusRank(status: string | null | undefined): number {
  return (status && RANKS.get(status)) || 0;
}
