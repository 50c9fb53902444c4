import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { PipelineEvent } from '../../../../common/jobs/pipeline';

/** When to try again after an agency refused a start because its last run is still closing. */
interface BusyBackoff {
  refused(agency: TrackedAgency, taskId: string): void;
  /** True while no task of the agency is to be claimed or started. */
  holds(agency: TrackedAgency): boolean;
  pipelineEvents(agency: TrackedAgency, events: readonly PipelineEvent[]): void;
  dispose(): void;
}

interface BackoffSurroundings {
  retry(): void;
  /** Tells the agencies that wait for their slot, or nothing when a frame does not say. Returns the way out. */
  followSlotWaits(listener: (waiting?: ReadonlySet<string>) => void): () => void;
}

interface Entry {
  taskId: string;
  refusals: number;
  /** Among the slot waits of the last frame. */
  listed: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

function busyRetryDelay(refusals: number): number {
  return Math.min(5000 * 2 ** (Math.max(1, Math.floor(refusals)) - 1), 60_000);
}

export function createBusyBackoff({ retry, followSlotWaits }: BackoffSurroundings): BusyBackoff {
  const entries = new Map<TrackedAgency, Entry>();
  let unfollow: (() => void) | undefined;

  const release = (entry: Entry) => {
    if (entry.timer === undefined) return;
    clearTimeout(entry.timer);
    entry.timer = undefined;
    retry();
  };

  /** An entry that has been refused stays, so that the next refusal waits twice as long. */
  const prune = () => {
    for (const [agency, { refusals, timer }] of entries) {
      if (refusals === 0 && timer === undefined) entries.delete(agency);
    }
    if (entries.size > 0) return;
    unfollow?.();
    unfollow = undefined;
  };

  const onSlotWaits = (waiting?: ReadonlySet<string>) => {
    for (const [agency, entry] of entries) {
      if (waiting && entry.listed && !waiting.has(agency)) entry.refusals = 0;
      if (waiting) entry.listed = waiting.has(agency);
      if (!entry.listed) release(entry);
    }
    prune();
  };

  return {
    refused(agency, taskId) {
      const last = entries.get(agency);
      if (last?.timer !== undefined) return;
      const refusals = last?.taskId === taskId ? last.refusals + 1 : 1;
      const entry: Entry = { taskId, refusals, listed: last?.listed ?? false };
      entry.timer = setTimeout(() => release(entry), busyRetryDelay(refusals));
      entries.set(agency, entry);
      unfollow ??= followSlotWaits(onSlotWaits);
    },
    holds: (agency) => entries.get(agency)?.timer !== undefined,
    pipelineEvents(agency, events) {
      const entry = entries.get(agency);
      if (!entry || !events.some(({ type }) => type === 'pipeline:completed')) return;
      entry.refusals = 0;
      release(entry);
      prune();
    },
    dispose() {
      for (const { timer } of entries.values()) clearTimeout(timer);
      entries.clear();
      prune();
    },
  };
}
