/*
 * Lets components render the shared store of destination runs: the state of one destination, which
 * cards may be hidden, and whether an upload is under way. The hooks find the store through the
 * query client and subscribe with useSyncExternalStore, so a change there renders them again.
 * Whether the store has a run going for a destination is asked of goingRunId throughout.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useMemo, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import type { DestinationView } from '../../../../common/agencies/deliveries/destinations';
import { useListSetting, visibilityEntries } from '../../../lib/settings/list-setting';
import type { RunSummary } from '../run-end';
import { destinationRunsOf, goingRunId } from './destination-runs';
import { ftpProgressText, ftpRunEnd } from './ftp-summary';

export interface FtpRunView {
  running: boolean;
  stopping: boolean;
  progress: string | null;
  summary: RunSummary | null;
  stop: () => void;
}

export function useFtpDestinationRun({ id, name, lastFolder }: DestinationView): FtpRunView {
  const { t } = useTranslation('operate');
  const { store, stop } = destinationRunsOf(useQueryClient());
  const state = useSyncExternalStore(store.subscribe, store.get);
  const run = state.runs[id];
  const runId = goingRunId(state, id);
  const running = runId !== undefined;
  // The stop mark holds the id of the run it was meant for, so one left over from an earlier run
  // does not show a new run as stopping.
  const stopping = running && state.stopping[id]?.runId === runId;
  // No summary while a run is going, or while the held id is that of the last run.
  const finished = running || state.held[id] === run?.runId ? undefined : run;
  const summary = useMemo(() => (finished ? ftpRunEnd(t, finished).summary : null), [t, finished]);
  // The server stores the folder of an upload before it answers its start.
  const progress = stopping
    ? t('ftpDestinations.card.stopping')
    : ftpProgressText(t, run?.running ? run.progress : null, lastFolder);
  return { running, stopping, progress: running ? progress : null, summary, stop: () => void stop(id, name) };
}

/** Which destinations have a card. One that is uploading cannot be hidden. */
export function useHiddenFtpDestinations(destinations: readonly DestinationView[]) {
  const { store } = destinationRunsOf(useQueryClient());
  const state = useSyncExternalStore(store.subscribe, store.get);
  const ids = destinations.map(({ id }) => id);
  const [hidden, toggle] = useListSetting('operateHiddenFtpDestinations', ids);
  // Either source is enough: a run in the store, or the running flag of the destination as it was
  // passed in.
  const isRunning = (id: string) =>
    goingRunId(state, id) !== undefined || destinations.some((one) => one.id === id && one.running);
  return { visibility: visibilityEntries(ids, hidden, isRunning), toggle };
}

export function useIsAnyFtpRunning(destinations: readonly DestinationView[]): boolean {
  const { store } = destinationRunsOf(useQueryClient());
  // The snapshot is a boolean, so store changes that leave the answer as it was, such as new
  // progress, cause no render.
  return useSyncExternalStore(store.subscribe, () =>
    destinations.some(({ id }) => goingRunId(store.get(), id) !== undefined),
  );
}
