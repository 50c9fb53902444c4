/* One chunk on its way through the uploads page. A name leaves `outstanding` once, when its fate is decided. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { type Emit, listNames } from '../../../core/run-voice';
import type { BatchInfo } from '../batch-info';
import {
  type BatchReporters,
  type DeletionGate,
  emptyBatchResult,
  markSettled,
  type StepReporter,
} from '../batch-result';
import { createOwnTileLedger, removeOwnTiles } from '../own-tiles';
import { buildRecordedIdMap } from '../review-match';
import { cleanupFailedTiles } from './tiles';
import { log } from './uploads-page';

export interface PageSubmitOptions extends BatchReporters, DeletionGate {
  /** Signed in, and on the uploads page. */
  page: Page;
  batch: BatchInfo;
  signal?: AbortSignal;
  /** The names that were sent for moderation by request. */
  sentBefore?: ReadonlySet<string>;
  /** The run's events, by which a human check reaches the user. */
  emit?: Emit;
}

/** Ends the chunk for a reason whose files are reported and cleared already. */
export class ChunkEnd extends Error {}

export const UPLOADS_UNREADABLE_MESSAGE =
  "Adobe's uploads page could not be read: the session may have ended. Check these files on Adobe before you submit them again.";

export type Chunk = ReturnType<typeof startChunk>;

export function startChunk({ dryRun = true, ...given }: PageSubmitOptions) {
  const options = { ...given, dryRun };
  const { page, batch, onStep, onShared, onSubmitted, onFailed } = options;
  const label = `${batch.contentType}(${batch.filenames.length})`;
  const result = emptyBatchResult();
  const outstanding = new Set(batch.filenames);
  const ledger = createOwnTileLedger();
  const sent = new Set(given.sentBefore);
  const step: StepReporter = (key, message) => onStep?.(key, `${label}: ${message}`);
  const decide = (names: readonly string[]) => {
    for (const name of names) outstanding.delete(name);
  };

  /** A failure here must not hide the reason for it. */
  async function removeTiles(names: readonly string[]): Promise<void> {
    // Adobe goes on listing a file for a while after it has taken it into review.
    const unsent = names.filter((name) => !sent.has(name));
    try {
      const remove = (targets: Parameters<typeof cleanupFailedTiles>[1]) =>
        cleanupFailedTiles(page, targets, options);
      markSettled(result, await removeOwnTiles(unsent, ledger, remove, options));
    } catch (error) {
      log(`${label}: Cleanup after error failed: ${errorText(error)}`);
    }
  }

  return {
    ...options,
    label,
    result,
    outstanding,
    /** The names that were sent for moderation, by whichever way. */
    sent,
    ledger,
    step,
    removeTiles,
    log: (line: string) => log(`${label}: ${line}`),

    async reportSubmitted(names: string[], ids: ReadonlyMap<string, string>, count = names.length) {
      if (names.length === 0) return;
      const fileIdMap = buildRecordedIdMap(names, ids);
      // First, so that a failure to record them does not get their tiles deleted.
      decide(names);
      await onSubmitted?.({ filenames: names, fileIdMap, imagesSubmitted: count });
      markSettled(result, names);
      result.imagesSubmitted += count;
      for (const [name, id] of fileIdMap) result.fileIdMap.set(name, id);
    },

    /** Reports the files failed, and takes their own tiles off the portal. */
    async giveUp(names: string[], reason: string) {
      if (names.length === 0) return;
      log(`${label}: ${names.length} file(s) failed — ${reason}`);
      decide(names);
      await onFailed?.(names, reason);
      await removeTiles(names);
    },

    leaveShared(names: readonly string[]) {
      decide(names);
      if (names.length > 0) onShared?.(names);
    },

    /** They may well be in review: they are neither sent again, nor failed, nor deleted. */
    leaveUnknown(names: readonly string[], why: string) {
      if (names.length === 0) return;
      decide(names);
      result.unknownNames = [...(result.unknownNames ?? []), ...names];
      step(
        'read-context',
        `${names.length} file(s) ${why} — recording nothing for them (${listNames(names)})`,
      );
      for (const name of names) log(`${label}:   UNKNOWN ${name} (${why})`);
    },
  };
}
