import type { DeleteNonReviewResult } from '../../portal/page/delete-tiles';

interface CleanupVerdict {
  kind: 'noop' | 'full' | 'partial' | 'zero';
  removedFiles: string[];
  unremovedFiles: string[];
}

type AbandonedVerdict =
  | { abandoned: true }
  | {
      abandoned: false;
      blockedBy: 'counts-absent' | 'not-all-pending' | 'protected-bucket' | 'pipeline-confirmed-submissions';
    };

const PROTECTED_COUNT_FIELDS = [
  'reviewed_contributions_count',
  'rejected_contributions_count',
  'revisable_contributions_count',
  'contributions_awaiting_review_count',
  'submitted_contributions_count',
  'queued_contributions_count',
  'processed_contributions_count',
];

/** Names are compared exactly. */
export function gateCleanupResult(
  { expected, removed, removedFileIds }: DeleteNonReviewResult,
  failedNames: readonly string[],
): CleanupVerdict {
  const files = {
    removedFiles: failedNames.filter((name) => removedFileIds.includes(name)),
    unremovedFiles: failedNames.filter((name) => !removedFileIds.includes(name)),
  };
  if (expected === 0 && failedNames.length === 0) return { kind: 'noop', ...files };
  if (removed === 0) return { kind: 'zero', ...files };
  return { kind: removed === expected ? 'full' : 'partial', ...files };
}

/** Whether a batch provably holds nothing that was ever submitted. */
export function isAbandonedBatch(
  counts: Record<string, unknown> | undefined,
  confirmedCount: number,
): AbandonedVerdict {
  const all = counts?.contributions_count;
  const pending = counts?.pending_contributions_count;
  if (typeof all !== 'number' || typeof pending !== 'number') {
    return { abandoned: false, blockedBy: 'counts-absent' };
  }
  if (all !== pending) return { abandoned: false, blockedBy: 'not-all-pending' };
  if (PROTECTED_COUNT_FIELDS.some((field) => (counts?.[field] ?? 0) !== 0)) {
    return { abandoned: false, blockedBy: 'protected-bucket' };
  }
  // Seconds after Submit the counts can be stale as a whole.
  if (confirmedCount !== 0) return { abandoned: false, blockedBy: 'pipeline-confirmed-submissions' };
  return { abandoned: true };
}
