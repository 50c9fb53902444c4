/* "Update status": an agency is asked about each submitted file that has no verdict yet. */
import type { TrackedAgency } from './agencies';

/** So many paths still fit into a request's body. */
export const MAX_REFRESH_FILES = 50_000;

/** The page estimates a run's length from these. */
export const REFRESH_GROUP_SIZE = 100;
export const GROUP_PAUSE_MIN_MS = 3000;
export const GROUP_PAUSE_MAX_MS = 7000;

/** Of the 409 that refuses a run while another job uses the agency's profile. */
export const PROFILE_BUSY_CODES = {
  adobe: 'ADOBE_PROFILE_BUSY',
  shutterstock: 'SHUTTERSTOCK_PROFILE_BUSY',
  getty: 'GETTY_PROFILE_BUSY',
} as const satisfies Record<TrackedAgency, string>;

/** A folder with all below it, or exactly these files. */
export type StatusRefreshTarget = { folder: string } | { files: string[] };

export interface StatusRefreshCount {
  count: number;
}

export interface StatusRefreshCounts {
  approved: number;
  rejected: number;
  inReview: number;
  /** Adobe Stock only. */
  notSubmitted?: number;
  /** By the contributor, at the agency. Stored as rejected. */
  deleted: number;
  couldNotCheck: number;
}

/** Whatever ended a run, what it counted is stored. */
export interface StatusRefreshResult extends StatusRefreshCounts {
  total: number;
  /** The sum of the counts. */
  checked: number;
  loginRequired: boolean;
  /** Shutterstock and Getty only. */
  throttled?: boolean;
  error?: string;
}
