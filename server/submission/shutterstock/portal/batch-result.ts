import type { FailureReason } from '../../../../common/jobs/failure-reasons';

export type StepKey =
  | 'navigate'
  | 'wait-cards'
  | 'trim-keywords'
  | 'fill-categories'
  | 'select-batch'
  | 'find-submit'
  | 'submit'
  | 'confirm'
  | 'dedupe'
  | 'delete-stuck';

/** A line for the run's feed. */
export type OnStep = (step: StepKey, message: string) => void;

export type UnsentReason = { name: string } & FailureReason;

/** A file that the metadata check holds back, and why. */
export interface Exclusion {
  name: string;
  reason: string;
}

export interface RemovalReport {
  /** Proven gone from the awaiting list. */
  removed: string[];
  leftOnPortal: string[];
  /** False when the clean-up could prove nothing. */
  confirmed: boolean;
}

/** Every id under which the portal may go on listing a file that it has accepted. */
export interface AcceptedCopy {
  name: string;
  ids: string[];
}

/** What became of one chunk on the portal. */
export interface BatchSubmitResult {
  /** The flow reached its end. An `error` may stand beside it. */
  success: boolean;
  imagesFound: number;
  imagesSubmitted: number;
  limitReached: boolean;
  imagesLimited: number;
  /** Those that carry a media id, or left the awaiting list at a click. They stand also when the batch failed. */
  submittedNames: string[];
  /** Submit was clicked for them, and the portal has not said what came of it. Neither failed nor removed. */
  unconfirmedNames?: string[];
  limitedNames: string[];
  error?: string;
  /** Seen on the awaiting list after the upload. */
  seenNames?: string[];
  refusalReason?: string;
  refusedNames?: string[];
  dryRunReady?: number;
  /** Those that the run's memory may forget. */
  settledNames?: string[];
  sameNameExcluded?: string[];
  unsentReasons?: UnsentReason[];
  /** The outcome read failed before every file was answered. */
  resolutionIncomplete?: boolean;
  outcomePending?: { name: string; mediaId: string }[];
  outcomeApproved?: { name: string; mediaId: string; reviewDate?: string }[];
  outcomeRejected?: {
    name: string;
    mediaId: string;
    reasons: string[];
    uploadedDate?: string;
    reviewDate?: string;
  }[];
  removedFromPortal?: string[];
  leftOnPortal?: string[];
  deletedCount?: number;
  acceptedCopies?: AcceptedCopy[];
  fileIdMap?: Map<string, string>;
}

export function emptyBatchResult(): BatchSubmitResult {
  return {
    success: false,
    imagesFound: 0,
    imagesSubmitted: 0,
    limitReached: false,
    imagesLimited: 0,
    submittedNames: [],
    limitedNames: [],
  };
}

/** The error of a batch that met a sign-in page before it had touched anything. */
export const SHUTTER_LOGIN_REQUIRED_ERROR = 'Shutterstock login required';

export function isShutterLoginRequired(result: BatchSubmitResult | null | undefined): boolean {
  return result?.success === false && result.error === SHUTTER_LOGIN_REQUIRED_ERROR;
}
