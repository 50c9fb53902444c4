import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { TrackedAgency } from '../../../common/library/records';

/** The settings spell one agency "shutter" whose id is "shutterstock". */
export const AGENCY_SWITCH_KEYS = {
  adobe: 'adobe',
  shutterstock: 'shutter',
  getty: 'getty',
} as const satisfies Record<TrackedAgency, string>;

export type AgencySwitchKey = (typeof AGENCY_SWITCH_KEYS)[TrackedAgency];

export function enabledAgencyIds(switches: Record<AgencySwitchKey, boolean>): TrackedAgency[] {
  return TRACKED_AGENCIES.filter((id) => switches[AGENCY_SWITCH_KEYS[id]]);
}
