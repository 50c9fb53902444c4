import type { ReleaseModelSummary } from '../../../common/releases/models';
import { isReleaseDate, parseReleaseDate } from '../../../common/releases/release-date';

const ADULT_AGE_YEARS = 18;

export const MONTH_NAMES =
  'January February March April May June July August September October November December'.split(' ');

function ageAtDate(dateOfBirth: string, date: string): number | null {
  const [born, then] = [parseReleaseDate(dateOfBirth), parseReleaseDate(date)];
  if (!born || !then) return null;
  const isBeforeBirthday = then.month < born.month || (then.month === born.month && then.day < born.day);
  return then.year - born.year - (isBeforeBirthday ? 1 : 0);
}

/** A shoot date that cannot be read does not show that the model was of age. */
export function needsGuardian(dateOfBirth: string, shootDate: string): boolean {
  if (!isReleaseDate(dateOfBirth) || shootDate === '') return false;
  const age = ageAtDate(dateOfBirth, shootDate);
  return age === null || age < ADULT_AGE_YEARS;
}

export function nameInitials(name: string): string {
  // By code point: some Chinese names begin with a character of two units.
  const [first, ...others] = name.match(/\S+/g)?.map((word) => [...word][0]) ?? [];
  return first ? `${first}${others.at(-1) ?? ''}`.toUpperCase() : '?';
}

export const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`;

function latestShootLabel({ releaseCount, latestShootDate }: ReleaseModelSummary): string {
  if (releaseCount === 0 || !latestShootDate) return '';
  const [year, month = ''] = latestShootDate.split('-');
  return `${MONTH_NAMES[Number(month) - 1]?.slice(0, 3) ?? month} ${year}`;
}

export function modelStatus(model: ReleaseModelSummary): string {
  if (model.missingField) return `No ${model.missingField}`;
  if (model.releaseCount === 0) return 'No release yet';
  return `${counted(model.releaseCount, 'release')} · ${latestShootLabel(model)}`;
}
