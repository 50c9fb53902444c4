import { twoDigits } from '../local-time';

/** The patterns that the settings offer for the date that opens an editorial description. */
export const EDITORIAL_DATE_PRESETS: readonly string[] = [
  'MMM D YYYY',
  'MMM D-YYYY',
  'MMM D, YYYY',
  'MMMM D, YYYY',
  'D MMM YYYY',
  'YYYY-MM-DD',
];

/** In the order in which they are tried at each position, so the longest code wins. */
export const EDITORIAL_DATE_CODES = ['YYYY', 'YY', 'MMMM', 'MMM', 'MM', 'M', 'DD', 'D'] as const;

type DateCode = (typeof EDITORIAL_DATE_CODES)[number];

const CODE_PATTERN = new RegExp(EDITORIAL_DATE_CODES.join('|'), 'g');

// Agencies ask for English, whatever the language of the system.
const MONTH_NAMES = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
];

/** Writes the local calendar day of `date`; everything in the pattern that is no code stays as typed. */
export function formatEditorialDatePattern(date: Date, pattern: string): string {
  const year = date.getFullYear();
  const month = date.getMonth() + 1;
  const day = date.getDate();
  const monthName = MONTH_NAMES[month - 1] ?? '';
  const parts: Record<DateCode, string> = {
    YYYY: String(year),
    YY: twoDigits(year % 100),
    MMMM: monthName,
    MMM: monthName.slice(0, 3),
    MM: twoDigits(month),
    M: String(month),
    DD: twoDigits(day),
    D: String(day),
  };
  return pattern.replace(CODE_PATTERN, (code) => parts[code as DateCode]);
}

/** A pattern without any code gives the same text for every date. */
export function hasEditorialDateCode(pattern: string): boolean {
  return EDITORIAL_DATE_CODES.some((code) => pattern.includes(code));
}

export function resolveEditorialDatePattern(stored: string | null | undefined, fallback: string): string {
  return stored?.trim() ? stored : fallback;
}
