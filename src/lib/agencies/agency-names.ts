import { AGENCIES, byTrackedAgency, type TrackedAgency } from '../../../common/agencies/agencies';
import type { Translate } from '../text/i18n';

/** Keys of the names in menus, notices and settings. */
export const AGENCY_LABEL_KEYS = byTrackedAgency(({ textKey }) => `common:agency.${textKey}`);

/** Keys of the names in the menu of a file. */
export const AGENCY_FILE_MENU_KEYS = byTrackedAgency(({ textKey }) => `submission:agency.${textKey}`);

export const AGENCY_SHORT_NAMES = byTrackedAgency(({ shortName }) => shortName);

/** Stored schedules may name an agency that is gone. */
export const AGENCY_SHORT_LABELS: Record<string, string> = byTrackedAgency(
  ({ shortestName }) => shortestName,
);

/** "Adobe", "Shutter", "Getty": for columns, chips and marks. */
export const agencyWord = (agency: TrackedAgency, t: Translate): string =>
  t(`common:agency.${AGENCIES[agency].key}`);
