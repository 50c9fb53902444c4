import { useEffect } from 'react';
import type { CloseDecision } from '../../common/desktop-bridge';
import { within } from '../../common/within';
import { flushPendingSettingWrites } from '../lib/client/pending-writes';
import { desktopApi } from '../lib/shell/desktop';
import { countErrors } from '../lib/shell/toast';
import { createStore, useField } from '../lib/view/store';
import { type ActiveWork, activeWork } from './active-work';
import { syncQueue } from './tasks/queue-sync';
import { allTasks, taskStore } from './tasks/task-store';

/* Closing the window while work runs. */

interface Closing {
  /** While the user is asked: the work as it was when the request came. */
  question: ActiveWork | null;
  /** The window closes as soon as the work is done. Nothing is to start by itself meanwhile. */
  closePending: boolean;
  /** The tasks that were active when that was chosen. */
  drainTotal: number;
}

const OPEN: Closing = { question: null, closePending: false, drainTotal: 0 };
/** A request that was deferred has no time limit of the shell's any more. */
const LAST_WORDS_MS = 2000;

const closing = createStore(OPEN);
/** Those from before the question. */
let knownFailures: unknown[] = [];

export const isClosePending = () => closing.get().closePending;
export const useCloseQuestion = () => useField(closing, 'question');

export function useClosePending(): Pick<Closing, 'closePending' | 'drainTotal'> {
  return { closePending: useField(closing, 'closePending'), drainTotal: useField(closing, 'drainTotal') };
}

/** Hands the shell the answer to its close request; in a remote browser nobody asks. */
export function answerCloseRequest(decision: CloseDecision): void {
  desktopApi().sendCloseDecision?.(decision);
}

/** Takes a close request over when there is work, and tells whether it did. */
export function askIfBusy(): boolean {
  const counts = activeWork();
  if (counts.total === 0) return false;
  answerCloseRequest('defer');
  knownFailures = failures();
  closing.set({ question: counts });
  return true;
}

export function cancelClose(): void {
  closing.set(OPEN);
  answerCloseRequest('cancel');
}

export function closeWhenDone(): void {
  const drainTotal = activeWork().total;
  answerCloseRequest('defer');
  closing.set({ question: null, closePending: true, drainTotal });
}

/** Stops nothing: the end of the program ends the runs, and the next start offers to go on with its jobs. */
export async function closeNow(): Promise<void> {
  closing.set(OPEN);
  await within(LAST_WORDS_MS, flushPendingSettingWrites());
  answerCloseRequest('quit');
}

export function useDrainBeforeClose(activeCount: number): void {
  const closePending = useField(closing, 'closePending');
  useEffect(() => {
    if (closePending && activeCount === 0) void quitIfDrained();
  }, [closePending, activeCount]);
}

/** The end of one step of a job starts the next, which only the server's queue tells of. */
async function quitIfDrained(): Promise<void> {
  // The first may be a pass that began before that end.
  await syncQueue().then(syncQueue);
  if (!isClosePending() || activeWork().total > 0) return;
  const hasNewFailure = failures().some((failure) => !knownFailures.includes(failure));
  if (hasNewFailure) cancelClose();
  else await closeNow();
}

/** What only this window tells. Single files that were refused stand in the history, or in the summary of the AI. */
function failures(): unknown[] {
  const broken = allTasks().filter(({ type, status, runCounts }) => {
    if (type !== 'ai' && status !== 'stopped' && runCounts?.succeeded === 0) return true;
    return status === 'error' && !runCounts?.failed;
  });
  const { redoable = [], contentErrors = [] } = taskStore.get().aiRunSummary ?? {};
  return [...broken.map(({ id }) => id), ...redoable, ...contentErrors, countErrors()];
}
