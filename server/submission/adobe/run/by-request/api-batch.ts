/* What the end of the request path means for each file: reported, cleared away, held back, or left to the page. */
import {
  ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR,
  ADOBE_PAYMENT_MESSAGE,
  ADOBE_WEEKLY_LIMIT_ERROR,
} from '../../../../../common/agencies/adobe';
import { ABORTED_ERROR } from '../../../../../common/jobs/history';
import type { AdobeApiFile, BatchInfo } from '../../portal/batch-info';
import { type BatchReporters, type BatchSubmitResult, markSettled } from '../../portal/batch-result';
import { neverListed } from '../../portal/leftovers';
import type { AdobeReadinessOutcome } from '../../portal/requests/readiness';
import { type CleanUp, clearCleanChecked, deleteSurplusCopies } from './clean-up';
import { namesOf, runAdobeApiFlow } from './flow';
import type { AdobeFlowReport } from './report';

export const ADOBE_NEVER_LISTED_MESSAGE =
  'Adobe never listed this file among the pending uploads: look under "Upload issues" there';

type ApiBatchOptions = CleanUp &
  Required<BatchReporters> & {
    batch: BatchInfo;
    files: readonly AdobeApiFile[];
    sentAgain: ReadonlySet<string>;
    readiness: AdobeReadinessOutcome;
  };

/** A fallback's result holds what was confirmed before it. These files are reported, and must not be sent again. */
type ApiBatchAnswer = { result: BatchSubmitResult } & (
  | { kind: 'handled' }
  | { kind: 'fallback'; reason: string }
);

export async function runAdobeApiBatch(options: ApiBatchOptions): Promise<ApiBatchAnswer> {
  const outcome = await runAdobeApiFlow({ ...options, onStep: (line) => options.onStep('submit', line) });
  const { report } = outcome;
  const result = await reportConfirmed(options, report);
  const names = namesOf(options.files).filter((name) => !report.shared.includes(name));
  const clear = async (failed: readonly string[]) =>
    markSettled(result, await clearCleanChecked(options, failed, report.identified));

  switch (outcome.kind) {
    case 'fallback':
      return { kind: 'fallback', reason: outcome.reason, result };
    case 'session-lost':
      return { kind: 'fallback', reason: 'Adobe answered HTTP 401 — the session was lost mid-batch', result };
    case 'aborted':
      return { kind: 'handled', result: { ...result, error: ABORTED_ERROR } };
    case 'limit':
    case 'payment':
      result.error = outcome.kind === 'limit' ? ADOBE_WEEKLY_LIMIT_ERROR : ADOBE_PAYMENT_MESSAGE;
      result.limitReached = outcome.kind === 'limit';
      result.limitedNames = names.filter(
        (name) => !report.confirmed.has(name) && !report.unconfirmed.includes(name),
      );
      await clear(result.limitedNames);
      noteUnknown(options, report, result);
      break;
    case 'unverified': {
      const unlisted = neverListed(report);
      const listed = names.filter((name) => !unlisted.includes(name));
      result.error = ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR;
      await options.onFailed(listed, outcome.message);
      // Every identified file, ready or not.
      await clear(namesOf(report.identified));
      if (unlisted.length > 0) await options.onFailed(unlisted, ADOBE_NEVER_LISTED_MESSAGE);
      break;
    }
    case 'completed':
      result.success = true;
      await reportFailures(options, report, clear);
      noteUnknown(options, report, result);
      options.onStep(
        'submit',
        `Sent ${names.length}: ${report.confirmed.size} in review, ${report.rejectedSilently.length} declined, ${report.unconfirmed.length} unknown`,
      );
  }
  await deleteSurplusCopies(options, report.surplus);
  return { kind: 'handled', result };
}

/** First of all, however the chunk ends. */
async function reportConfirmed(
  { onSubmitted }: ApiBatchOptions,
  { confirmed }: AdobeFlowReport,
): Promise<BatchSubmitResult> {
  const match = { fileIdMap: confirmed, imagesSubmitted: confirmed.size };
  const filenames = [...confirmed.keys()];
  if (filenames.length > 0) await onSubmitted({ ...match, filenames });
  return { ...match, success: false, settledNames: filenames };
}

async function reportFailures(
  { onFailed }: ApiBatchOptions,
  report: AdobeFlowReport,
  clear: (names: string[]) => Promise<void>,
): Promise<void> {
  const { failed, rejectedSilently } = report;
  for (const reason of new Set(failed.map((file) => file.reason)))
    await onFailed(namesOf(failed.filter((file) => file.reason === reason)), reason);
  await clear(namesOf(failed.filter(({ isLeftThere }) => !isLeftThere)));

  const unlisted = neverListed(report);
  if (unlisted.length > 0) await onFailed(unlisted, ADOBE_NEVER_LISTED_MESSAGE);

  for (const { deliveredName, reason } of rejectedSilently) await onFailed([deliveredName], reason);
  await clear(namesOf(rejectedSilently));
}

function noteUnknown(
  { onStep }: ApiBatchOptions,
  { unconfirmed }: AdobeFlowReport,
  result: BatchSubmitResult,
) {
  if (unconfirmed.length === 0) return;
  result.unknownNames = unconfirmed;
  onStep(
    'submit',
    `${unconfirmed.length} file(s) were sent but are in neither list — recording nothing for them`,
  );
}
