import { type BatchFiles, newBatchFiles } from './batch-files';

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

/** A file that the metadata check holds back, and why. */
export interface Exclusion {
  name: string;
  reason: string;
  /** Its card stays: only the user can complete it, and he submits it himself. */
  isForUser?: boolean;
}

/** What became of one chunk on the portal. */
export interface BatchSubmitResult {
  /** The flow reached its end. An `error` may stand beside it. */
  success: boolean;
  /** They stand also when the batch failed. */
  files: BatchFiles;
  imagesFound: number;
  /** With Auto Submit off, those that were found. */
  imagesSubmitted: number;
  limitReached: boolean;
  error?: string;
  refusalReason?: string;
  dryRunReady?: number;
  /** The outcome read failed before every file was answered. */
  resolutionIncomplete?: boolean;
}

export function emptyBatchResult(names: readonly string[]): BatchSubmitResult {
  return {
    success: false,
    files: newBatchFiles(names),
    imagesFound: 0,
    imagesSubmitted: 0,
    limitReached: false,
  };
}

/** The error of a batch that met a sign-in page before it had touched anything. */
export const SHUTTER_LOGIN_REQUIRED_ERROR = 'Shutterstock login required';

export function isShutterLoginRequired(result: BatchSubmitResult | null | undefined): boolean {
  return result?.success === false && result.error === SHUTTER_LOGIN_REQUIRED_ERROR;
}
