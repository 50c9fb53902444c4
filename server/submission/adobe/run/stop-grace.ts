import { within } from '../../../lib/waits';

/** How long a stop waits to learn what came of a submit that has already left. */
const READ_BACK_GRACE_MS = 30_000;

export interface StopGrace {
  /** For the browser: follows the run's stop at once, or when a hold ends. */
  signal: AbortSignal;
  hold(): void;
  release(): void;
}

export function createStopGrace(stop: AbortSignal): StopGrace {
  const closing = new AbortController();
  let held: Promise<void> | undefined;
  let endHold = () => {};
  const close = () => closing.abort();
  const onStop = () => (held ? within(READ_BACK_GRACE_MS, held).then(close) : close());
  if (stop.aborted) close();
  else stop.addEventListener('abort', onStop, { once: true });
  return {
    signal: closing.signal,
    hold() {
      held ??= new Promise((resolve) => {
        endHold = resolve;
      });
    },
    release() {
      endHold();
      held = undefined;
    },
  };
}
