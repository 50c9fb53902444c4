import type { TrackedAgency, UntrackedAgency } from '../library/records';

/** The agencies that tell what became of a file. */
export const TRACKED_AGENCIES = ['adobe', 'shutterstock', 'getty'] as const satisfies TrackedAgency[];

/** Those that never do, in the order in which they are shown. */
export const UNTRACKED_AGENCIES = [
  'pond5',
  'dreamstime',
  'depositphotos',
] as const satisfies UntrackedAgency[];

export function isUntrackedAgency(value: unknown): value is UntrackedAgency {
  return UNTRACKED_AGENCIES.some((agency) => agency === value);
}
