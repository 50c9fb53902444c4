import type { Translatable } from '../../../../common/jobs/pipeline';
import type { Emit } from '../run-voice';

/**
 * What an untracked agency brings to its routes below /api/<agency>/. They hold the one run, its stop, its status
 * and its events; the agency brings what is asked, what is refused and in which words.
 */
export interface UntrackedDelivery {
  /** The body of the 409 while a run is active. */
  busy: object;
  /** The body of the 404 for a stop without a run. */
  idle: object;
  /** POST routes that start a run, by name. Asked only while none is active; they cannot wait, so two never pass. */
  starts: Record<string, (body: Record<string, unknown>) => Start | Answer>;
  /** POST routes that are no run, such as a connection test or a sign-in, by name. Asked at any time. */
  requests: Record<string, (channel: RunChannel) => Promise<Answer>>;
  /** What the `pipeline:error` of a run that throws carries beside its text. */
  codeOfThrow?(text: string): Translatable;
}

export interface Start {
  logLine: string;
  /** Reports only through `emit`, and returns early when the signal fires. */
  run(emit: Emit, signal: AbortSignal): Promise<void>;
}

export interface Answer {
  status: number;
  body: object;
  /** Begins when the answer has left, as the closing of a browser may. */
  after?(): Promise<void>;
}

export interface RunChannel {
  isRunning: boolean;
  /** Adds to the events of the current or last run. */
  emit: Emit;
}
