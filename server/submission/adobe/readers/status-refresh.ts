import type { Page } from 'puppeteer-core';
import { submittedAmong } from '../../../services/schedule/already-submitted';
import {
  type AdobeRejection,
  adobeStoreRead,
  bumpReportForApproval,
} from '../../../services/status-controller';
import { countOutcomes } from '../../checks/verdicts/status-refresh';
import type { GroupOutcome, StatusRefreshItem } from '../../core/verdict-readers';
import {
  ADOBE_DELETED_REASON,
  adobeDateChecked,
  classifyAdobeHistory,
  fetchAdobeContentHistories,
} from './content-history';

const LOOKUP_CONCURRENCY = 4;

/** One signed-out answer may be a hiccup of the line; only a whole group of them is a lost session. */
export async function refreshAdobeGroup(
  page: Page,
  items: readonly StatusRefreshItem[],
): Promise<GroupOutcome> {
  const ids = items.map(({ id }) => id);
  const outcomes = (await fetchAdobeContentHistories(page, ids, LOOKUP_CONCURRENCY)).map(
    classifyAdobeHistory,
  );
  if (outcomes.every(({ kind }) => kind === 'login')) return { counts: {}, end: { loginRequired: true } };

  const dateChecked = adobeDateChecked();
  const approved = ids.filter((_, index) => outcomes[index]?.kind === 'approved');
  const rejected = ids.flatMap((fileId, index): AdobeRejection[] => {
    const outcome = outcomes[index];
    if (outcome?.kind === 'rejected') return [{ fileId, reason: outcome.reason, dateChecked }];
    const isRejection = outcome?.kind === 'deleted' && wasSubmitted(fileId);
    return isRejection ? [{ fileId, reason: ADOBE_DELETED_REASON, dateChecked }] : [];
  });
  adobeStoreRead.batchUpsertApproval(approved, 'approved');
  bumpReportForApproval('adobe', approved, 'approved');
  adobeStoreRead.batchUpsertRejectedWithDetails(rejected);
  bumpReportForApproval(
    'adobe',
    rejected.map(({ fileId }) => fileId),
    'rejected',
  );
  return {
    counts: countOutcomes(
      outcomes.map(({ kind }) => (kind === 'login' || kind === 'unknown' ? 'couldNotCheck' : kind)),
    ),
  };
}

/** What a stopped run has left is the user's to delete. */
function wasSubmitted(fileId: string): boolean {
  return submittedAmong('adobe', [adobeStoreRead.findByFileId(fileId) ?? '']).length > 0;
}
