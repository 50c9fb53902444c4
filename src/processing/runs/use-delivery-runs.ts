import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { UntrackedAgency } from '../../../common/agencies/agencies';
import { destinationsQuery, useFtpDestinations } from '../../lib/agencies/deliveries/destinations';
import { onServerEventsResumed, subscribeServerEvents } from '../../lib/client/event-bus';
import { pageQueryClient } from '../../lib/client/query-client';
import { destinationRunsOf } from './destinations/destination-runs';
import { DEPOSITPHOTOS_RUN_CONFIG } from './untracked/depositphotos';
import { DREAMSTIME_RUN_CONFIG } from './untracked/dreamstime';
import { POND5_RUN_CONFIG } from './untracked/pond5';
import { attachToRun, stopRun, type UntrackedRunConfig } from './untracked/untracked-run';

export const UNTRACKED_RUNS: Record<UntrackedAgency, UntrackedRunConfig> = {
  pond5: POND5_RUN_CONFIG,
  dreamstime: DREAMSTIME_RUN_CONFIG,
  depositphotos: DEPOSITPHOTOS_RUN_CONFIG,
};

/** The same as a press on Stop on each card. Where nothing is going, nothing happens. */
export function stopDeliveryRuns(): void {
  for (const config of Object.values(UNTRACKED_RUNS)) void stopRun(config);
  const queryClient = pageQueryClient();
  if (!queryClient) return;
  const { stop } = destinationRunsOf(queryClient);
  for (const { id, name } of queryClient.getQueryData(destinationsQuery.queryKey) ?? []) void stop(id, name);
}

/** Finds the uploads that are going, begun before this page was loaded or elsewhere, and follows them. Once a page. */
export function useDeliveryRuns(): void {
  const queryClient = useQueryClient();
  const { destinations } = useFtpDestinations();
  useEffect(() => destinationRunsOf(queryClient).noteList(destinations), [queryClient, destinations]);

  useEffect(() => {
    const attach = () => {
      for (const config of Object.values(UNTRACKED_RUNS)) void attachToRun(config);
    };
    const rereadDestinations = () => {
      void queryClient.invalidateQueries({ queryKey: destinationsQuery.queryKey });
      destinationRunsOf(queryClient).noteChange();
    };
    attach();
    const waysOut = [
      subscribeServerEvents('status', ({ type }) => {
        if (type === 'ftp-destinations:changed') rereadDestinations();
        if (type === 'untracked-run:started') attach();
      }),
      onServerEventsResumed(rereadDestinations),
      onServerEventsResumed(attach),
    ];
    return () => {
      for (const leave of waysOut) leave();
    };
  }, [queryClient]);
}
