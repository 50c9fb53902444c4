import type { FailureReason } from '../../../../../common/jobs/failure-reasons';
import { dryRunError, heldFields, recordChunk } from '../../../core/chunk-record';
import { describeFailureForFeed } from '../../../core/failure-reason-text';
import { emitFile } from '../../../core/run-voice';
import { type BatchFiles, inState, isUnsent, namesWhere } from '../../portal/batch-files';
import type { BatchSubmitResult } from '../../portal/batch-result';
import { type Chunk, namesOf, type Run } from '../run-state';
import { ABORTED } from '../submit/submit-options';

interface ChunkEnd {
  result: BatchSubmitResult;
  stranded: boolean;
  /** Of the upload, each with its error. */
  failures: ReadonlyMap<string, string | undefined>;
  /** Those of them that had no part in the submit. */
  neverWhole: ReadonlySet<string>;
  batchStartedAt: string;
}

/** The history row of a chunk that reached the submit, and its failures in the feed and the summary. After the commit. */
export function recordChunkRow(run: Run, chunk: Chunk, end: ChunkEnd): void {
  const { result, failures } = end;
  const { files, imagesSubmitted, error = result.refusalReason } = result;
  const limited = inState(files, 'limited');
  const paths = new Map(chunk.rows.map(({ filename, absPath }) => [filename, absPath]));
  const pathOf = (name: string) => paths.get(name) ?? name;
  const unsent = namesWhere(files, isUnsent);
  const failed = new Set([...end.neverWhole, ...failedNamesOf(unsent, end, run.dryRun)]);
  const failedNames = namesOf(chunk).filter((name) => failed.has(name));
  const reasons = buildFailureReasons(failedNames, pathOf, files, failures);

  for (const name of result.error === ABORTED ? [] : failedNames) {
    const reason = reasons[pathOf(name)];
    if (reason) emitFile(run.emit, name, 'error', { error: describeFailureForFeed(reason) });
  }
  // The upload has counted its own.
  run.summary.failed += unsent.filter((name) => !failures.has(name)).length;
  recordChunk(run, {
    batch_type: chunk.mediaType,
    started_at: end.batchStartedAt,
    files: chunk.rows.map(({ absPath }) => absPath),
    submitted: imagesSubmitted,
    failed: chunk.rows.length - imagesSubmitted - limited.length,
    skipped: limited.length,
    limit_hit: result.limitReached,
    error: run.dryRun ? dryRunError(imagesSubmitted, error) : composeHistoryError(error, files),
    failed_files: failedNames.length > 0 ? failedNames.map(pathOf) : undefined,
    failure_reasons: reasons,
    deferred_files: limited.map(pathOf),
  });
}

/** Without an error: the limit is the explanation. */
export function recordDeferredChunk(run: Run, { mediaType, rows }: Chunk): void {
  const held = heldFields(rows.map(({ absPath }) => absPath));
  const row = { batch_type: mediaType, started_at: new Date().toISOString(), limit_hit: true, ...held };
  recordChunk(run, row, 'deferred chunk');
}

/** A row that counts ten submitted files must still show that some were rejected at once. */
export function composeHistoryError(existing: string | undefined, files: BatchFiles): string | undefined {
  const rejected = [...files.values()].flatMap(({ outcome }) =>
    outcome?.status === 'rejected' ? outcome : [],
  );
  if (rejected.length === 0) return existing;
  const codes = [...new Set(rejected.flatMap(({ reasons }) => reasons))].filter(Boolean).join(', ');
  const note = `${rejected.length} asset(s) rejected on submit${codes && `: ${codes}`}`;
  return existing ? `${existing} — ${note}` : note;
}

function buildFailureReasons(
  failedNames: readonly string[],
  pathOf: (name: string) => string,
  files: BatchFiles,
  failures: ChunkEnd['failures'],
): Record<string, FailureReason> {
  return Object.fromEntries(
    failedNames.flatMap((name) => {
      // The submit never learns why a file did not arrive.
      const reason: FailureReason | undefined = failures.has(name)
        ? { kind: 'upload-failed', detail: failures.get(name) }
        : files.get(name)?.reason;
      return reason ? [[pathOf(name), reason]] : [];
    }),
  );
}

/** These are offered for Re-Submit, so a file whose fate is open must not be among them. */
function failedNamesOf(unsent: string[], { result, stranded }: ChunkEnd, dryRun: boolean): string[] {
  if (stranded) return unsent;
  // With Auto Submit off a stopped run may have left cards that are ready for the user.
  if (!result.success) return result.error === ABORTED && !dryRun ? unsent : [];
  return result.resolutionIncomplete
    ? unsent.filter((name) => result.files.get(name)?.card === 'removed')
    : unsent;
}
