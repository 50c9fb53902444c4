import type { FailureReason, PortalRule } from '../../../common/jobs/failure-reasons';
import { clockTime } from '../../../common/local-time';
import { countOf } from './run-voice';

/** Why a file did not go, for the live feed of its run. */
export function describeFailureForFeed(reason: FailureReason, agencyName?: string): string {
  const agency = agencyName || 'the agency';
  switch (reason.kind) {
    case 'same-name-on-portal':
      return `${agency} already has an unsubmitted file with this name. If a stopped or failed run left it, delete it there, then send again. If you submit this file there yourself, use Mark as Submitted in CVO, and do not send it again. If it is another file, submit or delete it there first.`;
    case 'earlier-same-name-may-arrive':
      return `An earlier file with this name may still be arriving at, or being processed by, ${agency} — check the website, then send again.${sendableFrom(reason)}`;
    case 'payment-not-set-up':
      return `${agency} refused the submission: the account has no payment method set up. Set it up on ${agency}, then send again.`;
    case 'upload-failed':
      return `Upload did not reach ${agencyName || 'Shutterstock'}${reason.detail ? `: ${reason.detail}` : ''}`;
    case 'never-rendered':
      return `Did not appear on ${agencyName || 'Shutterstock'} in time`;
    case 'metadata-excluded':
      return reason.detail || 'Metadata could not be repaired';
    // Only Shutterstock's run finds the causes from here on, so the texts may name it.
    case 'over-keyword-cap':
      return 'More than 50 keywords';
    case 'not-submitted':
      return 'Uploaded but not submitted';
    case 'not-on-portal':
      return 'Not on Shutterstock';
    case 'blocked':
      return describeRule(reason.rules?.[0]);
    default:
      return 'Reason unavailable';
  }
}

function sendableFrom({ from }: FailureReason): string {
  return from ? ` It can be sent from ${clockTime(new Date(from)).slice(0, 5)} on.` : '';
}

function describeRule(broken: PortalRule | undefined): string {
  if (!broken) return 'Shutterstock will not accept this file';
  switch (broken.rule) {
    case 'illegal-characters':
      return `Description contains ${broken.detail}`;
    case 'description-too-short':
      return `Description is only ${broken.count} word(s)`;
    case 'too-few-keywords':
      return `Only ${broken.count} keyword(s)`;
    case 'too-many-keywords':
      return `${broken.count} keywords — more than 50`;
    default:
      return 'No category';
  }
}

const MAX_NAMES_PER_REASON = 4;

/** One line about the files that the metadata check held back; empty when there are none. */
export function summariseExclusions(excluded: readonly { name: string; reason: string }[]): string {
  if (excluded.length === 0) return '';
  const groups = new Map<string, string[]>();
  for (const { name, reason } of excluded) groups.set(reason, [...(groups.get(reason) ?? []), name]);
  const parts = [...groups].map(
    ([reason, names]) =>
      `${names.length > MAX_NAMES_PER_REASON ? countOf(names.length) : names.join(', ')}: ${reason}`,
  );
  return `${countOf(excluded.length)} cannot be submitted — ${parts.join('; ')}`;
}

/** The same line for a run whose Auto Submit is off. */
export function forManualSubmit(summary: string): string {
  return summary && `${summary} — fix these on the portal before you submit`;
}
