import type { TrackedAgency } from '../../../common/agencies/agencies';
import {
  GROUP_PAUSE_MAX_MS,
  GROUP_PAUSE_MIN_MS,
  REFRESH_GROUP_SIZE,
  type StatusRefreshCounts,
  type StatusRefreshResult,
} from '../../../common/agencies/status-refresh';
import { type Translate, translateErrorCode } from '../../lib/text/i18n';

/* What the page says before and after an agency is asked about single files. */

interface StatusRefreshAgency {
  parts: readonly (keyof StatusRefreshCounts)[];
  lookupsPerMinute: number;
  /** For chosen files of which none needs a check. */
  nothingKey: string;
}

export const STATUS_REFRESH_AGENCIES: Record<TrackedAgency, StatusRefreshAgency> = {
  adobe: {
    parts: ['approved', 'rejected', 'inReview', 'notSubmitted', 'deleted', 'couldNotCheck'],
    lookupsPerMinute: 700,
    nothingKey: 'operate:approval.targetNothing',
  },
  shutterstock: {
    parts: ['approved', 'rejected', 'inReview', 'deleted', 'couldNotCheck'],
    lookupsPerMinute: 330,
    nothingKey: 'operate:approval.targetNothingShutterstock',
  },
  getty: {
    parts: ['approved', 'rejected', 'inReview', 'couldNotCheck'],
    lookupsPerMinute: 130,
    nothingKey: 'operate:approval.targetNothingGetty',
  },
};

const BLOCK_PAUSE_S = (GROUP_PAUSE_MIN_MS + GROUP_PAUSE_MAX_MS) / 2000;

export const statusRefreshMenuKey = (agency: TrackedAgency) => `workspace:contextMenu.${agency}StatusRefresh`;

/** Each agency has the same texts in its own wording. */
export function wordsOf(agency: TrackedAgency, t: Translate): Translate {
  return (name, values) => t(`workspace:${agency}StatusRefresh.${name}`, values);
}

/** 0 for less than a minute. */
export function statusRefreshEtaMinutes(count: number, agency: TrackedAgency): number {
  const pauses = Math.max(0, Math.ceil(count / REFRESH_GROUP_SIZE) - 1);
  const seconds = (count * 60) / STATUS_REFRESH_AGENCIES[agency].lookupsPerMinute + pauses * BLOCK_PAUSE_S;
  return seconds < 60 ? 0 : Math.ceil(seconds / 60);
}

export function statusRefreshFilesLabel(
  files: readonly { name: string }[],
  t: Translate,
  agency: TrackedAgency,
): string {
  return (files.length === 1 && files[0]?.name) || wordsOf(agency, t)('filesLabel', { count: files.length });
}

interface StatusRefreshMessage {
  text: string;
  severity: 'success' | 'warning' | 'error';
}

export function folderStatusRefreshMessage(
  agency: TrackedAgency,
  result: StatusRefreshResult,
  t: Translate,
): StatusRefreshMessage {
  const words = wordsOf(agency, t);
  const { checked, total } = result;
  const error = translateErrorCode(result.error, t);
  const parts = STATUS_REFRESH_AGENCIES[agency].parts
    .filter((part) => result[part])
    .map((part) => words(`part.${part}`, { count: result[part] }))
    .join(words('partSeparator'));
  const say = (name: string, severity: StatusRefreshMessage['severity'] = 'error') => ({
    text: words(name, { checked, total, parts, error }),
    severity,
  });
  if (result.loginRequired) return say(checked > 0 ? 'loginNeededPartial' : 'loginNeeded');
  if (result.throttled) return say('throttled');
  if (error) return say(checked > 0 ? 'failedPartial' : 'failed');
  return say('summary', result.couldNotCheck > 0 ? 'warning' : 'success');
}
