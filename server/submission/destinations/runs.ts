import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import type { RunState } from '../../../common/agencies/deliveries/destinations';
import { errorText } from '../../lib/error-text';
import { createRunSlots, type Run } from '../../lib/turns/run-slot';
import { broadcast } from '../../services/status-controller/broadcast';
import { destinationRecordKey } from '../../services/status-controller/upload-records';
import { followingMoves } from '../../services/storage/moved-files';
import { takeFiles } from '../core/files/each-once';
import { destinationLog } from './log';
import type { DestinationRunOptions } from './run-context';

/* One run for each destination at a time. What the page polls lives here, in memory only. */

const slots = createRunSlots<RunState>();

/** By destination: its run, or else its last one. */
const states = new Map<string, RunState>();

export function isDestinationRunning(id: string): boolean {
  return slots.isTaken(id);
}

export function countRunningDestinations(): number {
  return [...states.keys()].filter(isDestinationRunning).length;
}

export function allRunStates(): Record<string, RunState> {
  return Object.fromEntries(states);
}

export function clearRunEntry(id: string): void {
  states.delete(id);
}

/** Only asks: the run cuts, cleans up and ends by itself. False when there is none. */
export function stopDestinationRun(id: string): boolean {
  return slots.stop(id);
}

/** Registers the run within this call and gives its id. The caller has seen, without a wait since, that none runs. */
export function startDestinationRun(options: Omit<DestinationRunOptions, 'startedAt'>): string {
  const { id, name } = options.destination;
  const run = slots.take(id, {
    runId: randomUUID(),
    running: true,
    progress: null,
    result: null,
    error: null,
  });
  if (!run) throw new Error(`${name} is already uploading.`);
  states.set(id, run.state);
  broadcastDestinationsChanged();
  void followingMoves(
    destinationRecordKey(id),
    () => carryOut(run, { ...options, startedAt: Date.now() }),
    options.files.map((name) => resolve(options.folder, name)),
  );
  return run.state.runId;
}

export function broadcastDestinationsChanged(): void {
  broadcast({ type: 'ftp-destinations:changed' });
}

async function carryOut(
  { state, signal, end }: Run<RunState>,
  options: DestinationRunOptions,
): Promise<void> {
  const log = destinationLog(options.destination);
  const onProgress = (progress: RunState['progress']) => {
    state.progress = progress;
  };
  try {
    const { runFtpDestinationPipeline } = await import('./pipeline');
    const outcome = await runFtpDestinationPipeline({
      ...(await takeFiles(options)),
      signal,
      onProgress,
      log,
    });
    if (outcome.kind === 'completed') state.result = outcome.result;
    else state.error = outcome.error;
  } catch (error) {
    log.error(`run failed: ${errorText(error)}`);
    state.error = {
      code: 'other',
      message: `The upload stopped on an unexpected error (${errorText(error)}).`,
    };
  }
  state.running = false;
  state.progress = null;
  end();
  broadcastDestinationsChanged();
}
