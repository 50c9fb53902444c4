/* After a submit: which files are in review, which were left pending, and which are in neither list. */
import { sleep } from '../../../../lib/waits';
import {
  buildApiConfirmTargets,
  confirmAdobeReviewPages,
  reconcileUnconfirmed,
} from '../../portal/requests/confirmation';
import type { AdobeBatchExecutor } from '../../portal/requests/executor';
import { readAdobeListEntries } from '../../portal/requests/list-entries';
import { makeAdobeReviewPageReader, readAdobeUploadsForBatch } from '../../portal/requests/lists';
import { describeAdobeReadFailure } from '../../portal/requests/request';
import type { IdentifiedFile } from '../../portal/requests/save-payload';
import { describeSameNameOtherIds, type ReviewTarget } from '../../portal/review-match';
import { buildHistoryUrl, classifyAdobeHistory } from '../../readers/content-history';
import type { AdobeFlowReport } from './report';

/** The review list fills in late, and the pending list keeps showing what was accepted: one look proves nothing. */
const LOOK_AGAIN_MS = 3000;
const PLACING_MS = 60_000;

export interface FlowContext {
  exec: AdobeBatchExecutor;
  signal?: AbortSignal;
  report: AdobeFlowReport;
  note(line: string): void;
}

export async function placeSentFiles(flow: FlowContext, sent: readonly IdentifiedFile[]): Promise<void> {
  const { exec, report, note, signal } = flow;
  const { targets, collided } = buildApiConfirmTargets(sent);
  const deadline = Date.now() + PLACING_MS;
  let seen = await look(flow, targets);
  for (let looks = 0; looks < PLACING_MS / LOOK_AGAIN_MS && Date.now() < deadline; looks++) {
    if (seen.pending?.kind !== 'ok' && seen.pending?.kind !== 'failed') break;
    await sleep(LOOK_AGAIN_MS, signal);
    seen = await look(flow, seen.review.unconfirmed);
  }

  const { review, pending } = seen;
  if (!review.coverageComplete) {
    note(
      `confirmation coverage incomplete (${review.pagesRead.length}/${review.totalPages} page(s) read); ${review.unconfirmed.length} file(s) unconfirmed, none treated as failed`,
    );
  }
  describeSameNameOtherIds(review.unconfirmed, review.sameNameOtherIds).forEach(note);
  if (collided.length > 0) {
    const list = collided.map(({ name, id }) => `${name} (${id})`).join(', ');
    note(`${collided.length} sent file(s) share a name, reported unknown: ${list}`);
  }
  if (pending && pending.kind !== 'ok')
    note(`could not re-read the pending list to reconcile: ${describeAdobeReadFailure(pending)}`);

  // Without the review list a pending entry may be the copy of an accepted file, and what is declined gets deleted.
  const mayDecline = pending?.kind === 'ok' && !review.hasUnreadablePage;
  let entries = mayDecline ? readAdobeListEntries(pending.body) : null;
  // Both lists may lag for longer still, but not a file's own history.
  for (const { name, id } of entries ? review.unconfirmed : []) {
    const answer = await exec.get(buildHistoryUrl(id));
    // Nor is anything declined while Adobe is away or overloaded.
    if (answer.kind !== 'ok' || answer.response.status >= 429) {
      entries = null;
      break;
    }
    const history = classifyAdobeHistory({ ...answer.response, redirected: false, finalUrl: '' });
    if (history.kind === 'inReview') report.confirmed.set(name, id);
  }
  const open = review.unconfirmed.filter(({ name }) => !report.confirmed.has(name));
  const settled = reconcileUnconfirmed(open, entries);
  describeSameNameOtherIds(review.unconfirmed, settled.sameNameOtherIds).forEach(note);
  report.rejectedSilently = settled.rejectedSilently;
  report.unconfirmed = [...settled.unconfirmed, ...collided.map(({ name }) => name)];
  const [confirmed, declined, unknown] = [
    report.confirmed.size,
    report.rejectedSilently.length,
    report.unconfirmed.length,
  ];
  note(
    `reconciled ${confirmed + declined + unknown}/${sent.length} sent: ${confirmed} in review, ${declined} declined and still pending, ${unknown} unknown`,
  );
}

/** The pending list is read only for what the review list lacks. */
async function look({ exec, report }: FlowContext, targets: readonly ReviewTarget[]) {
  const review = await confirmAdobeReviewPages(targets, makeAdobeReviewPageReader(exec));
  for (const [name, id] of review.confirmed) report.confirmed.set(name, id);
  const ids = review.unconfirmed.map(({ id }) => id);
  const pending = ids.length > 0 ? await readAdobeUploadsForBatch(exec, ids, ({ id }) => String(id)) : null;
  return { review, pending };
}
