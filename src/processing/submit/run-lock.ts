import { useSyncExternalStore } from 'react';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { createStore } from '../../lib/view/store';

/** "asg" is the submission to all agencies. */
type RunLockName = TrackedAgency | 'asg';
type SubmitLocks = Record<RunLockName, boolean>;

/** An action that hangs must not keep its button for ever. */
const RUN_LOCK_MAX_MS = 60_000;

const locks = createStore<SubmitLocks>({ adobe: false, shutterstock: false, getty: false, asg: false });

/** Those without a job so far, as while a question is open or clips lose their sound. Only this page knows of them. */
export const submits = createStore({ underWay: 0 });

/** Lets the window ask before it closes over a press. */
export async function asSubmit<Result>(action: Promise<Result>): Promise<Result> {
  submits.set({ underWay: submits.get().underWay + 1 });
  try {
    return await action;
  } finally {
    submits.set({ underWay: submits.get().underWay - 1 });
  }
}

/** Does nothing while the same action is under way. */
export async function runLocked<Result>(
  name: RunLockName,
  action: () => Promise<Result>,
): Promise<Result | undefined> {
  if (locks.get()[name]) return undefined;
  let isHeld = true;
  const release = () => {
    // By now it may be that of another press.
    if (isHeld) locks.set({ [name]: false });
    isHeld = false;
    clearTimeout(timer);
  };
  locks.set({ [name]: true });
  const timer = setTimeout(release, RUN_LOCK_MAX_MS);
  try {
    return await asSubmit(action());
  } finally {
    release();
  }
}

/** Which buttons rest: the submission to all shares its files with each of the others. */
export function useSubmitLocks(): SubmitLocks {
  const { adobe, shutterstock, getty, asg } = useSyncExternalStore(locks.subscribe, locks.get);
  return {
    adobe: adobe || asg,
    shutterstock: shutterstock || asg,
    getty: getty || asg,
    asg: asg || adobe || shutterstock || getty,
  };
}
