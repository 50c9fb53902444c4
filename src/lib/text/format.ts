import { fileNameOf } from '../files/paths';

/** Numbers, times and lists as the short texts that grids, filters, dialogs and file details show. */

export function formatBitrateBucket(bitsPerSecond: number): string {
  const megabits = bitsPerSecond / 1_000_000;
  if (megabits < 50) return '<50';
  if (megabits < 80) return '50-80';
  if (megabits < 110) return '80-110';
  return '110+';
}

/** 75.4 seconds read "1:15", an hour "60:00". */
export function formatDuration(seconds: number): string {
  const whole = Math.round(seconds);
  return `${Math.floor(whole / 60)}:${twoDigits(whole % 60)}`;
}

const TIME_ZONE_AT_END = /(Z|[+-]\d{2}:?\d{2})$/;

/** A time that names its zone is shown in local time; a camera's zoneless time stays as it was written. */
export function formatZonedTimestamp(text: string): string {
  if (!TIME_ZONE_AT_END.test(text)) return text;
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) return text;
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map(twoDigits).join(':');
  return `${localDay(time)} ${clock}`;
}

export function formatEpochDate(milliseconds?: number | null): string {
  if (milliseconds == null || !Number.isFinite(milliseconds)) return '';
  return localDay(new Date(milliseconds));
}

export function formatShortDateTime(text: string): string {
  try {
    return new Date(text).toLocaleString(undefined, {
      month: 'short',
      day: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    });
  } catch {
    return text;
  }
}

/** What an HTML error page says, for a message of one line. */
export function htmlErrorToText(html: string): string {
  const pre = /<pre[^>]*>(.*?)<\/pre>/is.exec(html)?.[1];
  return (pre ?? html)
    .replace(/<[^>]*>/g, '')
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&amp;', '&')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 200);
}

const SUMMARY_LINES = 5;

/** As in "ENOENT: no such file or directory, stat '/a.jpg'". The file has been named already. */
const SYSTEM_CALL = /^(E[A-Z]+: [^,]+), \w+\b.*$/;

export function formatErrorSummary(
  heading: string,
  failures: readonly { file: string; error: string }[],
): string {
  const lines = failures
    .slice(0, SUMMARY_LINES)
    .map(({ file, error }) => `${fileNameOf(file)}: ${error.replace(SYSTEM_CALL, '$1')}`);
  const leftOut = failures.length - lines.length;
  if (leftOut > 0) lines.push(`…and ${leftOut} more`);
  return [heading, ...lines].join('\n');
}

export interface QueueRecord {
  batch_id: string;
  platform: string;
  folder: string;
  status: string;
  created_at: string;
}

export interface QueueBatch {
  batchId: string;
  platform: string;
  folder: string;
  count: number;
  /** Status, then how many records have it. */
  statuses: Record<string, number>;
  createdAt: string;
}

export function groupQueueRecordsByBatch(records: readonly QueueRecord[]): QueueBatch[] {
  const batches = new Map<string, QueueBatch>();
  for (const record of records) {
    const { batch_id: batchId, platform, folder, created_at: createdAt } = record;
    const batch = batches.get(batchId) ?? { batchId, platform, folder, count: 0, statuses: {}, createdAt };
    batch.count += 1;
    batch.statuses[record.status] = (batch.statuses[record.status] ?? 0) + 1;
    batches.set(batchId, batch);
  }
  return [...batches.values()];
}

function localDay(time: Date): string {
  return [time.getFullYear(), twoDigits(time.getMonth() + 1), twoDigits(time.getDate())].join('-');
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}
