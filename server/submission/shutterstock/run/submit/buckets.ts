/* What the attempts and the review list together mean for each file of a batch. */
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import type { BatchSubmitResult, OnStep } from '../../portal/batch-result';
import { log } from '../../portal/log';
import type { Resolution } from '../../portal/submit/outcome';
import type { Findings } from './attempt';
import type { FillResult } from './fill-search';

/** A file that was taken and rejected at once has used its place, and counts as submitted like any other. */
export function recordTaken(
  result: BatchSubmitResult,
  resolved: Map<string, Resolution>,
  { captured, unconfirmed }: Partial<Pick<Findings, 'captured' | 'unconfirmed'>> = {},
): void {
  const records = [...resolved].map(([name, record]) => ({ name, ...record }));
  result.outcomePending = records.filter(({ status }) => status === 'pending');
  result.outcomeRejected = records.filter(({ status }) => status === 'rejected');
  result.outcomeApproved = records.filter(({ status }) => status === 'approved');
  if (records.length > 0) result.fileIdMap = new Map(records.map(({ name, mediaId }) => [name, mediaId]));
  result.submittedNames = [...new Set([...resolved.keys(), ...(captured?.keys() ?? [])])];
  result.imagesSubmitted = result.submittedNames.length;
  result.unconfirmedNames = [...(unconfirmed ?? [])].filter((name) => !resolved.has(name));
}

export interface Search {
  fill: FillResult;
  found: Findings;
  keptOut: ReadonlySet<string>;
  /** A failure ended it. */
  brokeOff: boolean;
}

/** Parts the files that were not taken into those that wait for the quota and those that were refused. */
export function recordUntaken(result: BatchSubmitResult, search: Search, onStep: OnStep): void {
  const { fill, found, keptOut } = search;
  const isTaken = (name: string) => result.submittedNames.includes(name);
  const isUntaken = (name: string) => !isTaken(name) && !result.unconfirmedNames?.includes(name);
  const late = [...fill.held, ...fill.refused].filter(isTaken).length;
  if (late > 0)
    log(`${late} file(s) the search left pending turned out to carry a media id — counted as submitted`);
  const held = fill.held.filter(isUntaken);
  const refused = fill.refused.filter(isUntaken);

  result.limitReached = fill.limitConfirmed;
  if (fill.limitConfirmed && !fill.stoppedEarly && !search.brokeOff) {
    result.limitedNames = held.filter(
      (name) => !keptOut.has(name) && !found.excludedForKeywords.has(shutterstockNameKey(name)),
    );
    result.imagesLimited = result.limitedNames.length;
    log(
      `submission limit confirmed by the portal — ${result.imagesLimited} file(s) held for the next window`,
    );
    onStep('submit', `Submission limit reached — ${result.imagesLimited} file(s) held until quota frees up.`);
  }

  const unexplained = held.length - result.imagesLimited + refused.length;
  if (unexplained > 0) {
    const overCap = found.excludedForKeywords.size > 0 ? 'over 50 keywords' : undefined;
    const reason =
      found.portalRefusalText ?? fill.stoppedEarly ?? overCap ?? result.error ?? 'the portal gave no reason';
    log(`${unexplained} file(s) not submitted for a non-quota reason (${reason})`);
    onStep('submit', `${unexplained} file(s) could not be submitted: ${reason}`);
    result.refusalReason = reason;
  }
  if (refused.length > 0) {
    result.refusedNames = refused;
    log(`portal refused individually: [${refused.join(', ')}]`);
  }
}
