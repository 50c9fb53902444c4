/* The limit and a missing payment provider concern the account: the files they touch are held back, not failed. */
import { ADOBE_PAYMENT_MESSAGE, ADOBE_WEEKLY_LIMIT_ERROR } from '../../../../common/agencies/adobe';
import type { CutFile } from '../../../../common/agencies/deliveries/destinations';
import {
  AGENCY_NEUTRAL_REASON_MESSAGES,
  LIMIT_REACHED_MESSAGE,
} from '../../../../common/jobs/schedule-sentences';
import { heldFields, type RecordingRun, recordChunk } from '../../core/chunk-record';
import type { PlannedChunk } from './context';

const NO_PAYMENT = 'payment-not-set-up';

/** For the coordinator, which cancels the steps that still wait. */
export function adobeRefusalReport(error?: string): { kind: 'limit' | 'refusal'; message: string } | null {
  if (error === ADOBE_WEEKLY_LIMIT_ERROR) return { kind: 'limit', message: LIMIT_REACHED_MESSAGE };
  if (error !== ADOBE_PAYMENT_MESSAGE) return null;
  return { kind: 'refusal', message: AGENCY_NEUTRAL_REASON_MESSAGES[NO_PAYMENT] };
}

/** Without these the history would put the files down to the limit. */
export function paymentHeldFields(paths: readonly string[]) {
  const { deferred_files, failure_reasons } = heldFields(paths, NO_PAYMENT);
  return { deferred_files, failure_reasons };
}

/** A row for each chunk that the payment refusal kept from its turn. Answers how many files they hold. */
export function recordUnreachedChunks(run: RecordingRun, chunks: readonly PlannedChunk[]): number {
  const held = { error: ADOBE_PAYMENT_MESSAGE, started_at: new Date().toISOString() };
  for (const { contentType, metas } of chunks) {
    const paths = metas.map(({ absPath }) => absPath);
    const row = { ...held, batch_type: contentType, ...heldFields(paths, NO_PAYMENT) };
    recordChunk(run, row, 'a chunk held by the payment refusal');
  }
  return chunks.reduce((count, { metas }) => count + metas.length, 0);
}

export function adobeSftpStopLines(cut: readonly CutFile[]): string[] {
  return cut.map(({ name, deleted }) =>
    deleted
      ? `Stopped by you. ${name} was cut off — its partial copy was deleted from Adobe's SFTP`
      : `Stopped by you. ${name} was cut off — could not delete its partial copy; delete it on Adobe's SFTP`,
  );
}
