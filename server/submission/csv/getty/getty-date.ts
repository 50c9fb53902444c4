import { twoDigits } from '../../../../common/local-time';

/**
 * Getty's two forms of a shoot date. A raw date is the local day pinned to midnight UTC, so it is read in UTC
 * only: west of Greenwich the local clock would give the day before.
 */

/** MM/DD/YYYY: CSV cells and the shot date of stills. Empty for what is no date. */
export function formatDateCapture(raw: string | null | undefined): string {
  return formatDateApi(raw).replace(/^(.+)-(\d\d)-(\d\d)$/, '$2/$3/$1');
}

/** YYYY-MM-DD: the dates of videos and illustrations, which the portal stores as blank in any other form. */
export function formatDateApi(raw: string | null | undefined): string {
  const date = new Date(raw ?? '');
  if (Number.isNaN(date.getTime())) return '';
  return `${date.getUTCFullYear()}-${twoDigits(date.getUTCMonth() + 1)}-${twoDigits(date.getUTCDate())}`;
}
