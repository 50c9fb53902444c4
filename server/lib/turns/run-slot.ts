import { createSseChannel, type EventStream } from '../http/sse-channel';

/**
 * Long work of which only one may run for a key. A stop only asks: the slot stays taken until the run's own end
 * frees it, so that two runs never overlap while the first is still closing its browser or connection.
 */
interface RunSlots<State = void> {
  /** Takes a free slot and forgets the events of its last run. Null when it is taken. */
  take(key: string, state: State): Run<State> | null;
  current(key: string): Run<State> | undefined;
  isTaken(key: string): boolean;
  /** Fires the run's signal. False when nothing runs. */
  stop(key: string): boolean;
  /** Frees the slot of a run that does not end, and fires its signal. False when nothing runs. */
  forceRelease(key: string): boolean;
  /** Adds to the events of the current or last run, for work beside it. */
  publish(key: string, event: object): void;
  /** Sends the events of the current or last run, then what follows. The stream ends with the run. */
  follow(key: string, stream: EventStream): void;
}

export interface Run<State = void> {
  /** Whatever its owner keeps beside the run, for a status answer. */
  readonly state: State;
  readonly signal: AbortSignal;
  publish(event: object): void;
  /** Frees the slot and ends the streams. To be called once, on every path, when the work is over. */
  end(): RunEnd;
}

/**
 * Only after its `own` end does a run report. After `released` its slot may be another's. After `shutdown` its
 * step must stay as it is stored: told "stopped", it would be dropped instead of offered at the next start.
 */
export type RunEnd = 'own' | 'released' | 'shutdown';

interface Holder {
  controller: AbortController;
  fate: RunEnd;
  ended: Promise<void>;
}

/** Of all slots of the program. */
const holders = new Set<Holder>();

/** For the end of the program: stops every run, and settles when the last has ended. */
export async function stopAllRuns(): Promise<void> {
  const running = [...holders];
  for (const holder of running) holder.fate = 'shutdown';
  for (const { controller } of running) controller.abort();
  await Promise.all(running.map(({ ended }) => ended));
}

export function createRunSlots<State = void>(): RunSlots<State> {
  const channel = createSseChannel();
  const taken = new Map<string, { run: Run<State>; holder: Holder }>();
  const latest = new Map<string, Holder>();

  function free(key: string, holder: Holder): void {
    holders.delete(holder);
    if (taken.get(key)?.holder !== holder) return;
    taken.delete(key);
    channel.endAll(key);
  }

  return {
    take(key, state) {
      if (taken.has(key)) return null;
      let tellEnded = () => {};
      const ended = new Promise<void>((resolve) => {
        tellEnded = resolve;
      });
      const holder: Holder = { controller: new AbortController(), fate: 'own', ended };
      const run: Run<State> = {
        state,
        signal: holder.controller.signal,
        publish(event) {
          // The last words of a released run must not turn up among its successor's.
          if (latest.get(key) === holder) channel.publish(key, event);
        },
        end() {
          free(key, holder);
          tellEnded();
          return holder.fate;
        },
      };
      holders.add(holder);
      latest.set(key, holder);
      taken.set(key, { run, holder });
      channel.reset(key);
      return run;
    },
    current: (key) => taken.get(key)?.run,
    isTaken: (key) => taken.has(key),
    stop(key) {
      const holder = taken.get(key)?.holder;
      holder?.controller.abort();
      return holder !== undefined;
    },
    forceRelease(key) {
      const holder = taken.get(key)?.holder;
      if (!holder) return false;
      holder.fate = 'released';
      free(key, holder);
      holder.controller.abort();
      return true;
    },
    publish: channel.publish,
    follow(key, stream) {
      channel.replay(key, stream);
      if (taken.has(key)) channel.subscribe(key, stream);
      else stream.end();
    },
  };
}
