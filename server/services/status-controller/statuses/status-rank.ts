import { SUBMITTED_RANK, UPLOADED_RANK } from '../../../../common/agencies/statuses';

/** The first is what is written today; the others stand in older rows. */
export const SUBMITTED_STATUSES: ReadonlySet<string> = new Set(['submitted', 'completed', 'stamped']);

/** For a condition on the column, after IN. */
export const SQL_SUBMITTED_STATUSES = `(${[...SUBMITTED_STATUSES].map((status) => `'${status}'`).join(', ')})`;

const RANKS = new Map([
  ['new', 1],
  ['uploaded', UPLOADED_RANK],
  ['failed', UPLOADED_RANK],
  ...[...SUBMITTED_STATUSES].map((status) => [status, SUBMITTED_RANK] as const),
]);

/** How far a submission has come: 0 none, 1 new, 2 uploaded or failed, 3 submitted. */
export function statusRank(status: string | null | undefined): number {
  return (status && RANKS.get(status)) || 0;
}
