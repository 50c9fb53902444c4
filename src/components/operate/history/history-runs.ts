import {
  ADOBE_CONTENT_TYPE_MESSAGE,
  ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR,
  ADOBE_PAYMENT_MESSAGE,
  ADOBE_WEEKLY_LIMIT_ERROR,
} from '../../../../common/agencies/adobe';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { groupBy } from '../../../../common/group-by';
import type { FailureReason } from '../../../../common/jobs/failure-reasons';
import type { SubmissionHistoryHead } from '../../../../common/jobs/history';
import { clockTime, localDay, twoDigits } from '../../../../common/local-time';
import { pathBeforeDeletion } from '../../../../common/paths';
import type { ShutterQuotaAnswer } from '../../../../common/reports/quota';
import { type ReportMediaType, reportMediaType } from '../../../../common/reports/report';
import { type HistoryRun, mergeHistoryByRun, timeOf, toHistoryRun } from '../../../lib/jobs/history';
import { formatShortDateTime } from '../../../lib/text/format';
import { type Translate, translateErrorCode } from '../../../lib/text/i18n';
import { agencyDisplayName } from '../../../processing/tasks/agency/run-messages';
import { countExtraFolders } from '../../../processing/tasks/task-views';

/* The history as it is shown: whole runs, by day, and their fates in words. */

export interface HistoryViewRun extends HistoryRun {
  /** Photos and videos have a limit each; this is the one that the run hit. */
  limitMediaType?: ReportMediaType;
}

/** As they are stored. */
const PAYMENT_REFUSAL_ERRORS = [ADOBE_PAYMENT_MESSAGE];

export function toHistoryViewRuns(rows: readonly SubmissionHistoryHead[]): HistoryViewRun[] {
  const chunks = rows.map(toHistoryViewRun);
  const limited = chunks.filter(({ limitHit }) => limitHit);
  return mergeHistoryByRun(chunks).map((run) => {
    const chunk = limited.find(({ id }) => run.memberIds.includes(id));
    return chunk ? { ...run, limitMediaType: mediaTypeOf(chunk) } : run;
  });
}

function toHistoryViewRun(row: SubmissionHistoryHead): HistoryRun {
  const run = toHistoryRun(row);
  const folderPath = pathBeforeDeletion(run.folderPath);
  const extraFolders = countExtraFolders(folderPath, run.failedFiles ?? []);
  return { ...run, agency: row.agency, folderPath, extraFolders };
}

function mediaTypeOf({ batchType, deferredFiles }: HistoryRun): ReportMediaType {
  return batchType === 'photo' || batchType === 'video'
    ? batchType
    : reportMediaType(deferredFiles?.[0] ?? '');
}

/** Newest first, the days and the runs in them. */
export function groupRunsByDay<Run extends HistoryRun>(runs: readonly Run[]): [day: string, runs: Run[]][] {
  const newestFirst = runs.toSorted((a, b) => timeOf(b.datetime) - timeOf(a.datetime));
  return groupBy(newestFirst, (run) => localDay(new Date(timeOf(run.datetime))));
}

export function dayHeading(day: string, today: string, t: Translate): string {
  return day === today ? `${t('submission:history.today')} — ${day}` : day;
}

export function formatHistoryTime(text: string): string {
  const date = new Date(timeOf(text));
  return `${localDay(date)} ${clockTime(date).slice(0, 5)}`;
}

export function formatHistoryDuration(seconds: number): string {
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${twoDigits(seconds % 60)}s`;
}

export function nextCapacityText(quota?: ShutterQuotaAnswer): string | null {
  const { nextCapacityAt: at, nextCapacitySlots: slots } = quota ?? {};
  return at && slots && !Number.isNaN(Date.parse(at)) ? `+${slots} ${formatShortDateTime(at)}` : null;
}

/** Only for a run that submitted nothing, and not where "Limit reached" says it all. */
export function historyErrorText(run: HistoryRun, agency: TrackedAgency, t: Translate): string | null {
  const { error, submitted, limitHit, failureReasons = {} } = run;
  if (!error || submitted > 0 || (limitHit && error === ADOBE_WEEKLY_LIMIT_ERROR)) return null;
  if (error === ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR) return ADOBE_CONTENT_TYPE_MESSAGE;
  const reasons = Object.values(failureReasons);
  const allPaymentNotSetUp =
    reasons.length > 0 && reasons.every((reason) => reason?.kind === 'payment-not-set-up');
  if (!allPaymentNotSetUp && !PAYMENT_REFUSAL_ERRORS.includes(error)) return translateErrorCode(error, t);
  return failureReasonText({ kind: 'payment-not-set-up' }, agency, t);
}

/** Null for a kind without a text: no raw name is ever shown. */
function failureReasonText(
  reason: FailureReason | undefined,
  agency: TrackedAgency,
  t: Translate,
): string | null {
  if (!reason) return null;
  if (reason.kind === 'metadata-excluded' && reason.detail) return translateErrorCode(reason.detail, t);
  const ofKind = t(`submission:failureReason.${reason.kind}`, {
    agency: agencyDisplayName(agency),
    defaultValue: '',
  });
  const rule: { rule: string; detail?: string; count?: number } | undefined = reason.rules?.[0];
  if (reason.kind === 'upload-failed' && reason.detail) return `${ofKind} (${reason.detail})`;
  if (reason.from) {
    return `${ofKind} ${t('submission:history.sendableFrom', { when: formatShortDateTime(reason.from) })}`;
  }
  if (reason.kind !== 'blocked' || !rule) return ofKind || null;
  return t(`submission:failureRule.${rule.rule}`, {
    char: rule.detail ?? '',
    count: rule.count ?? 0,
    defaultValue: ofKind,
  });
}

/** In the order in which the reasons first appear. */
export function groupFilesByReason(
  run: HistoryRun,
  agency: TrackedAgency,
  t: Translate,
): [reason: string | null, files: string[]][] {
  return groupBy(run.failedFiles ?? [], (file) => failureReasonText(run.failureReasons?.[file], agency, t));
}
