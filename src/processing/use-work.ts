import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useLatest } from '../lib/view/use-latest';
import { type InterruptedJobs, useInterruptedJobs } from './interrupted-jobs';
import { listingObserver } from './listing-updates';
import { useDeliveryRuns } from './runs/use-delivery-runs';
import type { ScheduleRunnerEnv } from './schedule/environment';
import { startScheduleRunner } from './schedule/runner';
import { useRunErrorToasts } from './tasks/agency/run-messages';
import { startCoordinator } from './tasks/coordinator';
import { observeTasks } from './tasks/task-store';
import { usePipelineStates, useTaskViews } from './tasks/use-tasks';

interface Work {
  interrupted: InterruptedJobs;
}

/**
 * Runs the work that there must be one of, whichever layout is shown. Its caller renders with every step of progress,
 * so a layout calls it from a small component of its own.
 */
export function useWork(openFolder: string | null, scheduleEnv: ScheduleRunnerEnv): Work {
  const queryClient = useQueryClient();
  const folder = useLatest(openFolder);
  useEffect(() => observeTasks(listingObserver(queryClient, () => folder.current)), [queryClient]);
  useEffect(startCoordinator, []);
  useEffect(() => startScheduleRunner(scheduleEnv), [scheduleEnv]);
  useDeliveryRuns();
  useRunErrorToasts(useTaskViews(), usePipelineStates());
  return { interrupted: useInterruptedJobs() };
}
