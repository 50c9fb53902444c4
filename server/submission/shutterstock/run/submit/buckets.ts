import { type BatchFile, change, isUnsent, namesWhere } from '../../portal/batch-files';
import type { BatchSubmitResult, OnStep } from '../../portal/batch-result';
import { log } from '../../portal/log';
import type { Findings } from './attempt';
import type { FillResult } from './fill-search';

export interface Search {
  fill: FillResult;
  found: Findings;
  /** A failure ended it. */
  brokeOff: boolean;
}

/** Parts the files that were not taken into those that wait for the quota and those that were refused. */
export function recordUntaken(result: BatchSubmitResult, search: Search, onStep: OnStep): void {
  const { fill, found } = search;
  const { files } = result;
  const among = (names: readonly string[], test: (file: BatchFile) => boolean) =>
    namesWhere(files, (file, name) => names.includes(name) && test(file));
  const late = among([...fill.held, ...fill.refused], ({ state }) => state === 'submitted').length;
  if (late > 0)
    log(`${late} file(s) the search left pending turned out to carry a media id — counted as submitted`);
  result.limitReached = fill.limitConfirmed;
  if (fill.limitConfirmed && !fill.stoppedEarly && !search.brokeOff) {
    const limited = among(fill.held, (file) => isUnsent(file) && !file.reason);
    for (const name of limited) change(files, name, { state: 'limited' });
    log(`submission limit confirmed by the portal — ${limited.length} file(s) held for the next window`);
    onStep('submit', `Submission limit reached — ${limited.length} file(s) held until quota frees up.`);
  }

  const refused = among(fill.refused, isUnsent);
  const unexplained = [...refused, ...among(fill.held, isUnsent)];
  if (unexplained.length > 0) {
    const isOverCap = unexplained.some((name) => files.get(name)?.reason?.kind === 'over-keyword-cap');
    const reason =
      found.portalRefusalText ??
      fill.stoppedEarly ??
      (isOverCap ? 'over 50 keywords' : undefined) ??
      result.error ??
      'the portal gave no reason';
    log(`${unexplained.length} file(s) not submitted for a non-quota reason (${reason})`);
    onStep('submit', `${unexplained.length} file(s) could not be submitted: ${reason}`);
    result.refusalReason = reason;
  }
  if (refused.length > 0) log(`portal refused individually: [${refused.join(', ')}]`);
}
