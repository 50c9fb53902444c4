import type { FileError } from '../../../common/library/operation-results';
import { clockTime, localDay, twoDigits } from '../../../common/local-time';
import { fileNameOf } from '../files/paths';

/* Numbers, times and lists as the short texts that grids, filters, dialogs and file details show. */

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
  return `${localDay(time)} ${clockTime(time)}`;
}

export function formatEpochDate(milliseconds?: number | null): string {
  if (milliseconds == null || !Number.isFinite(milliseconds)) return '';
  return localDay(new Date(milliseconds));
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

/** Without a heading where the screen says already what has failed. */
export function formatErrorSummary(
  heading: string | null,
  failures: readonly FileError[],
  mostLines = SUMMARY_LINES,
): string {
  const lines = failures.slice(0, mostLines).map(({ file, error }) => {
    const name = fileNameOf(file);
    // Some reasons are whole sentences about the file.
    return error.startsWith(`${name} `) ? error : `${name}: ${error.replace(SYSTEM_CALL, '$1')}`;
  });
  const leftOut = failures.length - lines.length;
  if (leftOut > 0) lines.push(`…and ${leftOut} more`);
  return [...(heading === null ? [] : [heading]), ...lines].join('\n');
}

/** In the browser's own locale, whatever the page's language. */
export function formatShortDateTime(text: string): string {
  return new Date(text).toLocaleString(undefined, {
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });
}
