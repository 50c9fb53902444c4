import type { FailureKind, FailureReason } from './failure-reasons';
import { ABORTED_ERROR, type ChunkFates } from './history';

/* Why a scheduled file was not submitted. Server and page both write rows, and a row reads the same from either. */

export const LIMIT_REACHED_MESSAGE = 'Weekly limit reached';
export const FAILED_NO_DETAIL_MESSAGE = 'Submission failed';
export const STOPPED_MESSAGE = 'Stopped before completion — Submit now to retry';
const BLOCKED_GENERIC_MESSAGE = 'The agency will not accept this file';
const METADATA_EXCLUDED_GENERIC_MESSAGE = 'Metadata could not be repaired';
export const NOT_SUBMITTED_MESSAGE = 'Uploaded but not submitted';

/** How many of an agency's newest records are searched for a file when the start of its job is unknown. */
export const HISTORY_RECOVERY_WINDOW = 20;

export const AGENCY_NEUTRAL_REASON_MESSAGES = {
  'same-name-on-portal':
    "The agency's site already has an unsubmitted file with this name. If a stopped or failed run left it, delete it there, then send again. If you submit this file there yourself, use Mark as Submitted in CVO, and do not send it again. If it is another file, submit or delete it there first.",
  'earlier-same-name-may-arrive':
    'An earlier file with this name may still be arriving at, or being processed by, the agency — check the website, then send again.',
  'payment-not-set-up':
    "The agency refused the submission: the account has no payment method set up. Set it up on the agency's site, then send again.",
} as const satisfies Partial<Record<FailureKind, string>>;

const REASON_KIND_MESSAGES = new Map<string, string>(
  Object.entries({
    'no-keywords': 'No keywords',
    'no-description': 'No description',
    'no-categories': 'No category set',
    'upload-failed': 'Upload did not reach the agency',
    'over-keyword-cap': 'More than 50 keywords',
    'never-rendered': "Did not appear on the agency's site in time",
    'not-submitted': NOT_SUBMITTED_MESSAGE,
    'not-on-portal': "Not on the agency's site",
    ...AGENCY_NEUTRAL_REASON_MESSAGES,
  } satisfies Partial<Record<FailureKind, string>>),
);

const RULE_MESSAGES = new Map<unknown, string>([
  ['illegal-characters', 'Description contains "{char}", which the agency does not allow'],
  ['description-too-short', 'Description is only {count} word(s); at least 5 needed'],
  ['too-few-keywords', 'Only {count} keyword(s); at least 7 needed'],
  ['too-many-keywords', '{count} keywords; at most 50 allowed'],
  ['no-category', 'No category set'],
]);

/** Stored for held files only, so never the sentence of a failed one. */
const HELD_ONLY_REASONS: readonly FailureKind[] = ['payment-not-set-up'];

/** Null for a kind without a sentence: the caller goes on to its next guess, and no raw kind is ever shown. */
function messageForReason(reason: FailureReason | null): string | null {
  if (!reason) return null;
  if (reason.kind === 'metadata-excluded') return reason.detail || METADATA_EXCLUDED_GENERIC_MESSAGE;
  if (reason.kind !== 'blocked') return REASON_KIND_MESSAGES.get(reason.kind) ?? null;
  const {
    rule,
    detail = '',
    count = 0,
  }: { rule?: string; detail?: string; count?: number } = reason.rules?.[0] ?? {};
  const sentence = RULE_MESSAGES.get(rule) ?? BLOCKED_GENERIC_MESSAGE;
  return sentence.replace('{count}', String(count)).replace('{char}', () => detail);
}

/** The sentence for a file that the newest record naming it holds back; null when it was not held. */
export function heldMessage(newestFirst: readonly ChunkFates[], filePath: string): string | null {
  const chunk = newestNaming(newestFirst, filePath);
  if (!chunk || chunk.isFailed(filePath)) return null;
  return messageForReason(chunk.reasonFor(filePath)) ?? LIMIT_REACHED_MESSAGE;
}

/** What the newest record that names a file says about it. */
export function recoverMessageFromHistory(
  newestFirst: readonly ChunkFates[],
  filePath: string,
): string | null {
  const chunk = newestNaming(newestFirst, filePath);
  if (!chunk) return null;
  // The record's one error text is about its failed files, not about those it held.
  if (!chunk.isFailed(filePath)) return heldMessage([chunk], filePath);
  const reason = chunk.reasonFor(filePath);
  const own = reason && HELD_ONLY_REASONS.includes(reason.kind) ? null : messageForReason(reason);
  const error = chunk.error === ABORTED_ERROR ? STOPPED_MESSAGE : chunk.error;
  return own || error || (chunk.limitHit ? LIMIT_REACHED_MESSAGE : null);
}

function newestNaming(newestFirst: readonly ChunkFates[], filePath: string): ChunkFates | undefined {
  return newestFirst.find((chunk) => chunk.isFailed(filePath) || chunk.isDeferred(filePath));
}
