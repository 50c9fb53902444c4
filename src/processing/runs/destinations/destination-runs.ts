import { notifyManager, type QueryClient } from '@tanstack/react-query';
import i18next from 'i18next';
import type { DestinationView, RunState } from '../../../../common/agencies/deliveries/destinations';
import { normalizePath } from '../../../../common/paths';
import { within } from '../../../../common/within';
import {
  type DestinationRuns,
  destinationsQuery,
  fetchDestinationRuns,
  stopDestinationUpload,
} from '../../../lib/agencies/deliveries/destinations';
import { ALL_FOLDER_CONTENTS } from '../../../lib/client/queries';
import { notify } from '../../../lib/shell/toast';
import type { Translate } from '../../../lib/text/i18n';
import { createStore } from '../../../lib/view/store';
import { clearRunToast, showRunToast } from '../run-end';
import { runRefresh } from '../run-refresh';
import { ftpRunEnd } from './ftp-summary';

const RUNS_POLL_MS = 1000;
const STOP_ANSWER_WAIT_MS = 30_000;
const HOLD_MAX_MS = 3000;

/** All by destination id. */
interface DestinationRunsState {
  /** The server's last answer. */
  runs: DestinationRuns;
  /** Started here and in no answer yet. `sinceSeq` is the last poll that was begun before the start. */
  expected: Readonly<Record<string, { runId: string; sinceSeq: number }>>;
  /** The run whose Stop was pressed. An object, so that a press knows itself from a later one. */
  stopping: Readonly<Record<string, { runId: string }>>;
  /** The run whose summary waits until the files show their new marks. */
  held: Readonly<Record<string, string>>;
}

export function goingRunId(
  { runs, expected }: Pick<DestinationRunsState, 'runs' | 'expected'>,
  id: string,
): string | undefined {
  return expected[id]?.runId ?? (runs[id]?.running ? runs[id].runId : undefined);
}

const followers = new WeakMap<QueryClient, ReturnType<typeof createDestinationRuns>>();

/** The page's one follower of the runs to the user's own servers. These have no stream: it polls while one is going. */
export function destinationRunsOf(queryClient: QueryClient) {
  const follower = followers.get(queryClient) ?? createDestinationRuns(queryClient);
  followers.set(queryClient, follower);
  return follower;
}

const t: Translate = (key, values) => i18next.t(key, values ?? {});

function createDestinationRuns(queryClient: QueryClient) {
  const store = createStore<DestinationRunsState>({ runs: {}, expected: {}, stopping: {}, held: {} });
  const stoppedHere = new Set<string>();
  /** The local folders of the runs that were started here, by run id. */
  const folders = new Map<string, string>();
  let seq = 0;
  let isPolling = false;
  let isWantedAgain = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** One at a time, so that the answers come in the order in which they were asked for. */
  async function poll(): Promise<void> {
    isWantedAgain = isPolling;
    if (isPolling) return;
    clearTimeout(timer);
    isPolling = true;
    const ownSeq = ++seq;
    const answer = await fetchDestinationRuns();
    isPolling = false;
    if (answer) apply(answer, ownSeq);
    const { runs, expected } = store.get();
    const isAnyGoing = Object.keys(expected).length > 0 || Object.values(runs).some(({ running }) => running);
    if (isWantedAgain) void poll();
    else if (isAnyGoing) timer = setTimeout(poll, RUNS_POLL_MS);
  }

  function apply(runs: DestinationRuns, pollSeq: number): void {
    const before = store.get();
    // A poll that was begun before a start knows nothing of it.
    const expected = only(
      before.expected,
      (id, { runId, sinceSeq }) => runs[id]?.runId !== runId && pollSeq <= sinceSeq,
    );
    const stopping = only(before.stopping, (id, { runId }) => goingRunId({ runs, expected }, id) === runId);
    const held = only(before.held, (id, runId) => runs[id]?.runId === runId);
    for (const [id, run] of Object.entries(runs)) {
      // One that is first seen finished is old news.
      if (run.running || run.runId !== goingRunId(before, id)) continue;
      showRunToast(id, ftpRunEnd(t, run, stoppedHere.has(run.runId)));
      if (sentFileNames(run).length === 0) continue;
      held[id] = run.runId;
      void showMarksThenSummary(id, run);
    }
    store.set({ runs, expected, stopping, held });
  }

  /** Else the card would say "sent" beside a button that still offers the same files. */
  async function showMarksThenSummary(id: string, run: RunState): Promise<void> {
    const folder = folders.get(run.runId);
    const listings = queryClient.invalidateQueries({
      queryKey: ALL_FOLDER_CONTENTS,
      predicate: ({ queryKey }) => !folder || normalizePath(String(queryKey[1])) === normalizePath(folder),
    });
    await within(HOLD_MAX_MS, Promise.allSettled([listings, runRefresh(sentFileNames(run))]));
    notifyManager.schedule(() =>
      store.set({ held: only(store.get().held, (other, runId) => other !== id || runId !== run.runId) }),
    );
  }

  async function stop(id: string, name: string): Promise<void> {
    const runId = goingRunId(store.get(), id);
    if (!runId || store.get().stopping[id]?.runId === runId) return;
    stoppedHere.add(runId);
    const press = { runId };
    store.set({ stopping: { ...store.get().stopping, [id]: press } });
    /** Lets Stop be pressed again, unless the run has ended meanwhile. */
    const giveUp = (tell: () => void) => {
      if (store.get().stopping[id] !== press) return;
      store.set({ stopping: only(store.get().stopping, (other) => other !== id) });
      tell();
    };
    setTimeout(giveUp, STOP_ANSWER_WAIT_MS, () =>
      notify.info(t('operate:ftpDestinations.card.stillStopping')),
    );
    if (!(await stopDestinationUpload(id)))
      giveUp(() => notify.error(t('operate:ftpDestinations.card.stopFailed', { name })));
  }

  return {
    store,
    stop,
    notifyStarted(id: string, runId: string, folder: string): void {
      clearRunToast(id);
      folders.set(runId, folder);
      store.set({ expected: { ...store.get().expected, [id]: { runId, sinceSeq: seq } } });
      void poll();
    },
    /** The list knows of runs from other windows and devices. */
    noteList(destinations: readonly DestinationView[]): void {
      const isNews = ({ id, running }: DestinationView) =>
        seq === 0 || (running && !goingRunId(store.get(), id));
      if (destinations.some(isNews)) void poll();
    },
    noteChange(): void {
      if (queryClient.getQueryData(destinationsQuery.queryKey)?.length) void poll();
    },
  };
}

function sentFileNames({ result }: RunState): string[] {
  return result?.files.filter(({ ok }) => ok).map(({ name }) => name) ?? [];
}

function only<Value>(
  byId: Readonly<Record<string, Value>>,
  keep: (id: string, value: Value) => boolean,
): Record<string, Value> {
  return Object.fromEntries(Object.entries(byId).filter(([id, value]) => keep(id, value)));
}
