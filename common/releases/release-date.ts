import { localDay } from '../local-time';

interface ReleaseDate {
  year: number;
  month: number;
  day: number;
}

/** The calendar day with which the text begins, as YYYY-MM-DD. A time may follow. */
export function parseReleaseDate(text: string): ReleaseDate | null {
  const match = /^(\d{4})-(\d{2})-(\d{2})/.exec(text.trim());
  if (!match) return null;
  const [year, month, day] = [Number(match[1]), Number(match[2]), Number(match[3])];
  const date = new Date(Date.UTC(year, month - 1, day));
  const isReal =
    date.getUTCFullYear() === year && date.getUTCMonth() === month - 1 && date.getUTCDate() === day;
  return isReal ? { year, month, day } : null;
}

export function isReleaseDate(text: string): boolean {
  return parseReleaseDate(text) !== null;
}

/** Whether somebody can have been born then: a real day and no more, for it is printed as it stands, and none to come. */
export function isBirthDate(text: string, now = new Date()): boolean {
  const day = text.trim();
  return day.length === 'YYYY-MM-DD'.length && isReleaseDate(day) && day <= localDay(now);
}
