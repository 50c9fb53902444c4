import type { ReportMediaType } from '../../../common/reports/report';
import { prepared } from '../storage/database';
import { getSetting } from '../storage/settings';
import { SQL_COUNTS_AS_SUBMITTED } from './report-rules';
import {
  DEFAULT_QUOTA_CONFIG,
  isoInstant,
  type QuotaRow,
  quotaStatus,
  type ShutterstockQuotaConfig,
  type ShutterstockQuotaStatus,
} from './shutterstock-quota';

/** Fails when the settings name a time zone that is not known. */
export function getQuotaStatus(
  mediaType: ReportMediaType,
  now: Date | number = Date.now(),
): ShutterstockQuotaStatus {
  return quotaStatus(readRecentSubmissions(), mediaType, now, resolveQuotaConfig());
}

export function resolveQuotaConfig(): ShutterstockQuotaConfig {
  const { timeZone, windowDays, caps } = DEFAULT_QUOTA_CONFIG;
  const storedZone = getSetting('shutterstockQuotaTimeZone');
  return {
    timeZone: storedZone?.trim() ? storedZone : timeZone,
    windowDays,
    caps: {
      photo: capSetting('shutterstockQuotaPhotoCap') ?? caps.photo,
      video: capSetting('shutterstockQuotaVideoCap') ?? caps.video,
    },
  };
}

/** More days than the window has: the database knows no time zones and cannot tell where it begins. */
function readRecentSubmissions(): QuotaRow[] {
  return prepared<QuotaRow>(
    `SELECT submitted_at AS submittedAt, file_path AS filePath FROM shutter_submissions
     WHERE ${SQL_COUNTS_AS_SUBMITTED} AND submitted_at >= datetime('now', '-12 days')`,
  )
    .all()
    .map(({ submittedAt, filePath }) => ({ submittedAt: isoInstant(submittedAt), filePath }));
}

function capSetting(key: string): number | undefined {
  const cap = Number(getSetting(key));
  return Number.isFinite(cap) && cap > 0 ? cap : undefined;
}
