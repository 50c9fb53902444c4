import { useEffect, useState } from 'react';
import type { InterruptedJob } from '../../common/jobs/jobs';
import { onServerEventsResumed, subscribeServerEvents } from '../lib/client/event-bus';
import { answerInterruptedJobs, fetchInterruptedJobs } from '../lib/jobs/jobs';
import { syncQueue } from './tasks/queue-sync';

const ATTEMPTS = 5;
const RETRY_STEP_MS = 1000;

export interface InterruptedJobs {
  jobs: InterruptedJob[];
  /** Both reject when the server cannot be reached, or has no room to carry it out; the list then stays. */
  resume: () => Promise<void>;
  discard: () => Promise<void>;
}

/** The jobs that were active when the program last ended. This page may have been open all the while. */
export function useInterruptedJobs(): InterruptedJobs {
  const [jobs, setJobs] = useState<InterruptedJob[]>([]);

  useEffect(() => {
    let isWanted = true;
    let isOffered = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = (found: InterruptedJob[]) => {
      isOffered = found.length > 0;
      if (isWanted) setJobs(found);
    };
    const ask = (attempt: number) =>
      fetchInterruptedJobs().then(show, () => {
        if (isWanted && attempt < ATTEMPTS) timer = setTimeout(ask, attempt * RETRY_STEP_MS, attempt + 1);
      });
    void ask(1);
    const stopWaiting = onServerEventsResumed(() => void ask(1));
    // Another page may have answered: an answer here would then change nothing.
    const stopFollowing = subscribeServerEvents(
      'jobs',
      () => isOffered && fetchInterruptedJobs().then(show, () => {}),
    );
    return () => {
      isWanted = false;
      clearTimeout(timer);
      stopWaiting();
      stopFollowing();
    };
  }, []);

  const answer = async (choice: 'resume' | 'discard') => {
    await answerInterruptedJobs(choice);
    setJobs([]);
    void syncQueue();
  };
  return { jobs, resume: () => answer('resume'), discard: () => answer('discard') };
}
