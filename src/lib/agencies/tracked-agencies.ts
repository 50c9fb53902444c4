import { AGENCY_NAMES } from '../../../common/content-type';
import type { TrackedAgency } from '../../../common/library';

/** The agencies whose verdicts the program follows, in the order in which every screen lists them. */
export const TRACKED_AGENCIES = ['adobe', 'shutterstock', 'getty'] as const satisfies TrackedAgency[];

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

/** The earnings history knows the agencies by their switch keys. */
export const EARNING_HISTORY_AGENCIES = TRACKED_AGENCIES.map((id) => ({
  key: AGENCY_SWITCH_KEYS[id],
  label: AGENCY_NAMES[id],
}));

/** Marks a folder whose files are submitted by themselves. */
export const AUTO_SUBMIT_BADGES: Readonly<Record<TrackedAgency, { color: string; letter: string }>> = {
  adobe: { color: '#60a5fa', letter: 'A' },
  shutterstock: { color: '#f87171', letter: 'S' },
  getty: { color: '#4ade80', letter: 'G' },
};
