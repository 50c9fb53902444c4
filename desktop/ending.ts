import { within } from '../server/lib/waits';

/** What the running program has opened and must close again before its process may go. */
export interface Ending {
  /** Registers what to close. What was opened last closes first. */
  closeAtEnd(close: () => Promise<unknown>): void;
  isEnding(): boolean;
  /** Closes everything and ends the process. The first call counts. */
  end(exitCode?: number): Promise<void>;
  /** From now on `end` does nothing: the caller ends the process in its own way. */
  takeOver(): void;
}

const STEP_TIMEOUT_MS = 5000;

export function createEnding(exit: (code: number) => void, stepTimeoutMs = STEP_TIMEOUT_MS): Ending {
  const steps: (() => Promise<unknown>)[] = [];
  let ending: Promise<void> | undefined;

  const closeAll = async (exitCode: number) => {
    for (let close = steps.pop(); close; close = steps.pop()) {
      await settled(close, stepTimeoutMs);
    }
    exit(exitCode);
  };

  return {
    closeAtEnd: (close) => void steps.push(close),
    isEnding: () => ending !== undefined,
    end: (exitCode = 0) => {
      ending ??= closeAll(exitCode);
      return ending;
    },
    takeOver: () => {
      ending ??= Promise.resolve();
    },
  };
}

/** Waits until the step is done, has failed, or has taken too long: none of these may keep the process. */
async function settled(close: () => Promise<unknown>, timeoutMs: number): Promise<void> {
  await within(timeoutMs, close()).catch((error: unknown) => console.error('Closing failed:', error));
}
