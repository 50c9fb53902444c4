import type { Exclusion, OnStep } from '../../portal/batch-result';
import type { CsvRowMap } from '../../portal/media';

export const ABORTED = 'Aborted';

/** The portal's clock is known only to the second, and a little late. */
const CLOCK_MARGIN_MS = 3000;

export interface CardPoll {
  maxWaitMs: number;
  pollIntervalMs: number;
}

export interface SubmitOptions {
  /** Auto Submit is off: nothing is ticked, submitted or removed. */
  dryRun: boolean;
  isVideo: boolean;
  onStep: OnStep;
  signal: AbortSignal;
  /** What the CSV says of the files. */
  csvRowMap: CsvRowMap;
  hasCsvArrived: boolean;
  /** What their user has made of them since. */
  readLatestRows(): Promise<CsvRowMap>;
  pollForCards: CardPoll;
  /** Those whose upload succeeded: the only ones worth waiting for. */
  reachedNames: string[];
  /** Records that the portal has accepted since the program started. They are never written or removed. */
  acceptedIds: Set<string>;
  /** Those whose same-name check could not be made before the upload. */
  uncheckedNames: string[];
  /** Those that may have landed twice. */
  sentAgain: ReadonlySet<string>;
  /** Tells this upload's cards from older ones. Epoch milliseconds, by this computer's clock. */
  chunkUploadStartedAt: number;
  /** Tells this submit's review records from older ones. An ISO instant, by this computer's clock. */
  batchStartedAt: string;
  /** Told before each click on Submit, with the batch's start by the portal's clock. */
  beforeClick(names: readonly string[], since: string): void;
  /** Told, with the same instant, of those whose cards are left to the user. */
  beforeUserActs(left: readonly Exclusion[], since: string): void;
}

/** Runs work that a stop must not take the browser from. */
export type Uninterrupted = <Result>(work: () => Promise<Result>) => Promise<Result>;

export function batchStartAtPortal(batch: { batchStartedAt: string; serverOffsetMs: number | null }): string {
  const start = Date.parse(batch.batchStartedAt) + (batch.serverOffsetMs ?? 0) - CLOCK_MARGIN_MS;
  return new Date(start).toISOString();
}

export function mediaNoun(isVideo: boolean): string {
  return isVideo ? 'video(s)' : 'image(s)';
}
