import type { RunCompletedEvent, RunOutcome } from '../../../../common/agencies/deliveries/untracked';
import type { PipelineStage, Translatable } from '../../../../common/jobs/pipeline';
import type { Logger } from '../../../lib/logger/types';
import { countOf, type Emit, emitBrowser, emitStage } from '../run-voice';

/* An untracked run tells every step with a code, so that a translated page never shows an English line. */

type Params = Translatable['params'];

export function emitCode(emit: Emit, code: string, message: string, params?: Params): void {
  emitBrowser(emit, message, undefined, { code, ...(params && { params }) });
}

export function emitStageCode(
  emit: Emit,
  stage: PipelineStage,
  code: string,
  message: string,
  params?: Params,
): void {
  emitStage(emit, stage, message, { code, ...(params && { params }) });
}

/** The last event. It has no code: the page words it from `summaries`, the agency's summary under its own key. */
export function emitOutcome(emit: Emit, outcome: RunOutcome, message: string, summaries: object): void {
  const event: RunCompletedEvent = {
    type: 'pipeline:stage-changed',
    timestamp: Date.now(),
    stage: 'completed',
    message,
    outcome,
    ...summaries,
  };
  emit(event);
}

/** "1 file was", "2 files were" */
export function filesWere(count: number): string {
  return `${countOf(count)} ${count === 1 ? 'was' : 'were'}`;
}

export function itOrThem(count: number): string {
  return count === 1 ? 'it' : 'them';
}

/** "2:05" */
export function minutesAndSeconds(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** A text names the first few files of a list; the log has them all. */
export function logLists(log: Logger, lists: Record<string, readonly string[]>): void {
  for (const [label, names] of Object.entries(lists)) {
    if (names.length > 0) log.info(`${label} (${names.length}): ${names.join(', ')}`);
  }
}
