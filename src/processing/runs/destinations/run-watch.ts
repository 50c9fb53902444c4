import type { RunState } from '../../../../common/agencies/deliveries/destinations';
import type { DestinationRuns } from '../../../lib/agencies/deliveries/destinations';

/** The runs whose end is still to be told, by destination id, and the ids of those whose end has been. */
interface RunWatch {
  watching: ReadonlyMap<string, string>;
  done: ReadonlySet<string>;
}

export const EMPTY_WATCH: RunWatch = { watching: new Map(), done: new Set() };

/**
 * Finds the runs that have ended since the last answer. Only a run that was seen going, or was started here, ends:
 * one that is first seen finished is old news, and one that has vanished leaves nothing to tell.
 */
export function advanceRunWatch(
  watch: RunWatch,
  runs: DestinationRuns,
  startedHere: Readonly<Record<string, { runId: string }>>,
): { watch: RunWatch; ended: [id: string, run: RunState][] } {
  const watching = new Map(watch.watching);
  const done = new Set(watch.done);
  const ended: [string, RunState][] = [];
  for (const [id, { runId }] of Object.entries(startedHere)) {
    if (runs[id]?.runId === runId && !done.has(runId)) watching.set(id, runId);
  }
  for (const [id, runId] of watching) {
    const run = runs[id]?.runId === runId ? runs[id] : undefined;
    if (run?.running) continue;
    watching.delete(id);
    done.add(runId);
    if (run) ended.push([id, run]);
  }
  for (const [id, { runId, running }] of Object.entries(runs)) {
    if (running && !done.has(runId)) watching.set(id, runId);
  }
  return { watch: { watching, done }, ended };
}
