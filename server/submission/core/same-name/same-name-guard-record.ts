import type { PipelineSummary } from '../../../../common/jobs/pipeline';
import { type RecordingRun, recordChunk, refusedFields } from '../chunk-record';
import { describeFailureForFeed } from '../failure-reason-text';
import { type Emit, emitFile } from '../run-voice';

export interface SameNameRefusal {
  /** As it would have been uploaded. */
  name: string;
  absPath: string;
  /** The last is for a file with which the user has to do something first: what, says `detail`. */
  kind: 'same-name-on-portal' | 'earlier-same-name-may-arrive' | 'metadata-excluded';
  /** When a name that may still arrive can be sent, if that is known. */
  from?: string;
  detail?: string;
}

interface Refusals extends RecordingRun {
  refused: readonly SameNameRefusal[];
  agencyName: string;
  emit: Emit;
  summary: PipelineSummary;
  batchType: string;
  startedAt: string;
}

/** Tells of the files that the guard kept from a chunk. They get a history row of their own. */
export function recordSameNameRefusals(opts: Refusals): void {
  const { refused, agencyName, emit, summary, batchType, startedAt } = opts;
  if (refused.length === 0) return;
  for (const { name, kind, from, detail } of refused) {
    emitFile(emit, name, 'error', { error: describeFailureForFeed({ kind, from, detail }, agencyName) });
  }
  summary.failed += refused.length;
  const row = { batch_type: batchType, started_at: startedAt, duration_ms: 0, ...refusedFields(refused) };
  recordChunk(opts, row, 'same-name refusals');
}
