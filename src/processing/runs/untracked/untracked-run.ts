import i18next from 'i18next';
import { useMemo, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import type { UntrackedAgency } from '../../../../common/agencies/agencies';
import type { PipelineEvent, Translatable } from '../../../../common/jobs/pipeline';
import {
  isRunGoing,
  readRunEvents,
  requestRun,
  requestStop,
} from '../../../lib/agencies/deliveries/untracked-runs';
import { flushPendingSettingWrites } from '../../../lib/client/pending-writes';
import { unlockCredentials } from '../../../lib/settings/credentials';
import { notify } from '../../../lib/shell/toast';
import type { Translate } from '../../../lib/text/i18n';
import { createStore, useField } from '../../../lib/view/store';
import {
  clearRunToast,
  NO_DETAILS,
  type RunEnd,
  type RunSummary,
  showRunToast,
  summarizeRunEnd,
} from '../run-end';
import { runRefresh } from '../run-refresh';

/*
 * The one follower of runs to Pond5, Dreamstime and Depositphotos. It lives outside React, since a run outlasts every
 * card and layout, and keeps events rather than sentences, so that a card speaks the language of the moment.
 */

export type StageEvent = Extract<PipelineEvent, { type: 'pipeline:stage-changed' }>;
export type MessageEvent = Extract<
  PipelineEvent,
  { type: 'pipeline:stage-changed' | 'pipeline:browser-status' }
>;
type ProgressEvent = MessageEvent | Extract<PipelineEvent, { type: 'pipeline:file-progress' }>;
/** Of a run that failed, or of a start that was refused. */
export type RunError = { error: string } & Translatable;

/** An agency's wording. Its texts lie under its id in "operate": `startFailed`, and with a summary `summary.noResult`. */
export interface UntrackedRunConfig {
  agency: UntrackedAgency;
  formatProgress?: (t: Translate, event: MessageEvent) => string;
  formatSummary?: (t: Translate, event: StageEvent) => RunSummary;
  formatError?: (t: Translate, error: RunError) => string;
  /** Hears each message once, with the one before it in the same run. */
  onMessage?: (t: Translate, event: MessageEvent, previous?: MessageEvent) => void;
}

export interface UntrackedRun {
  running: boolean;
  stopping: boolean;
  progress: string | null;
  summary: RunSummary | null;
}

const RUN_STATUS_POLL_MS = 2000;
const RUN_REPLAY_TIMEOUT_MS = 8000;

interface Ending {
  finalEvent?: StageEvent;
  error?: RunError;
}

interface RunState {
  running: boolean;
  stopping?: boolean;
  /** Settles when the server has answered the start. */
  starting?: Promise<unknown>;
  progress?: ProgressEvent;
  ending?: Ending;
}

const IDLE: RunState = { running: false };
const runs = createStore<Record<UntrackedAgency, RunState>>({
  pond5: IDLE,
  dreamstime: IDLE,
  depositphotos: IDLE,
});
const translate: Translate = (key, values) => i18next.t(key, values ?? {});

function change(agency: UntrackedAgency, patch: Partial<RunState>): void {
  runs.set({ [agency]: { ...runs.get()[agency], ...patch } });
}

export function useUntrackedRun(config: UntrackedRunConfig): UntrackedRun {
  const { t } = useTranslation();
  const { running, stopping = false, progress, ending } = useField(runs, config.agency);
  const summary = useMemo(() => (ending ? wordEnding(t, config, ending).summary : null), [t, config, ending]);
  return { running, stopping, progress: progress ? wordProgress(t, config, progress) : null, summary };
}

/** Renders when a run begins or ends, not with its progress. */
export function useRunningAgencies(): string[] {
  const running = () => Object.entries(runs.get()).flatMap(([agency, run]) => (run.running ? [agency] : []));
  return useSyncExternalStore(runs.subscribe, () => running().join()).split(',');
}

export const countUntrackedRuns = () => Object.values(runs.get()).filter(({ running }) => running).length;
export const onUntrackedRunsChange = runs.subscribe;

/** Starts a run at the agency's `route` and settles when it has ended, or was refused. */
export async function postRun(
  config: UntrackedRunConfig,
  route: string,
  body: { files?: string[]; [more: string]: unknown },
  credentials: readonly string[] = [],
): Promise<void> {
  const { agency } = config;
  if (runs.get()[agency].running) return;
  // The server works with what is stored, so what was typed a moment ago goes first.
  const starting = flushPendingSettingWrites().then(async () => {
    const error = await unlockCredentials(credentials);
    return error ? { error } : requestRun(agency, route, body);
  });
  runs.set({ [agency]: { running: true, starting } });
  const refusal = await starting;
  if (!refusal) return follow(config, body.files ?? []);

  const { error } = refusal;
  notify.error(
    error === undefined
      ? translate(`operate:${agency}.startFailed`)
      : wordError(translate, config, { ...refusal, error }),
  );
  runs.set({ [agency]: IDLE });
  // What stood in the way may be a run from another window, which can then be watched and stopped here.
  void attachToRun(config);
}

/** Follows the run that the server has going, if there is one. */
export async function attachToRun(config: UntrackedRunConfig): Promise<void> {
  const { agency } = config;
  const before = runs.get()[agency];
  if (before.running || !(await isRunGoing(agency)) || runs.get()[agency] !== before) return;
  runs.set({ [agency]: { running: true } });
  await follow(config, []);
}

/** The run is followed on until the server has ended it. */
export async function stopRun({ agency }: UntrackedRunConfig): Promise<void> {
  const { running, stopping, starting } = runs.get()[agency];
  if (!running || stopping) return;
  change(agency, { stopping: true });
  // A stop that overtook its start would find nothing to stop.
  if (await starting) return;
  if (!(await requestStop(agency))) change(agency, { stopping: false });
}

async function follow(config: UntrackedRunConfig, names: string[]): Promise<void> {
  const { agency } = config;
  clearRunToast(agency);
  let lastMessage: MessageEvent | undefined;
  const heard = await awaitEnd(agency, (progress) => {
    change(agency, { progress });
    if (progress.type === 'pipeline:file-progress') return;
    config.onMessage?.(translate, progress, lastMessage);
    lastMessage = progress;
  });
  const ending = heard ?? (await replayEnd(agency));
  const { stopping } = runs.get()[agency];
  runs.set({ [agency]: { running: false, ending } });
  showRunToast(agency, wordEnding(translate, config, ending, stopping));
  if (names.length > 0) void runRefresh(names);
}

/** The stream tells the end; when it has broken, the status does, and the result is null. */
function awaitEnd(
  agency: UntrackedAgency,
  onProgress: (event: ProgressEvent) => void,
): Promise<Ending | null> {
  const over = new AbortController();
  const { signal } = over;
  return new Promise((resolve) => {
    const end = (ending: Ending | null) => {
      clearTimeout(timer);
      over.abort();
      resolve(ending);
    };
    const poll = async () => {
      if ((await isRunGoing(agency, signal)) === false) end(null);
      else if (!signal.aborted) timer = setTimeout(poll, RUN_STATUS_POLL_MS);
    };
    let timer = setTimeout(poll, RUN_STATUS_POLL_MS);
    void readRunEvents(agency, signal, (event) => {
      if (signal.aborted) return;
      const ending = endingOf(event);
      if (ending) end(ending);
      else if (isProgress(event)) onProgress(event);
    });
  });
}

/** The server keeps the events of the last run. */
async function replayEnd(agency: UntrackedAgency): Promise<Ending> {
  const over = new AbortController();
  const timer = setTimeout(() => over.abort(), RUN_REPLAY_TIMEOUT_MS);
  let ending: Ending | null = null;
  await readRunEvents(agency, over.signal, (event) => {
    ending ??= endingOf(event);
    if (ending) over.abort();
  });
  clearTimeout(timer);
  return ending ?? {};
}

function endingOf(event: PipelineEvent): Ending | null {
  if (event.type === 'pipeline:error') return { error: event };
  return event.type === 'pipeline:stage-changed' && event.stage === 'completed'
    ? { finalEvent: event }
    : null;
}

function isProgress(event: PipelineEvent): event is ProgressEvent {
  return ['pipeline:stage-changed', 'pipeline:browser-status', 'pipeline:file-progress'].includes(event.type);
}

function wordProgress(t: Translate, { formatProgress }: UntrackedRunConfig, event: ProgressEvent): string {
  if (event.type !== 'pipeline:file-progress') return formatProgress?.(t, event) ?? event.message;
  return `${event.fileName}: ${event.status}${event.error ? ` — ${event.error}` : ''}`;
}

function wordError(t: Translate, { formatError }: UntrackedRunConfig, error: RunError): string {
  return formatError?.(t, error) ?? error.error;
}

function wordEnding(
  t: Translate,
  config: UntrackedRunConfig,
  { finalEvent, error }: Ending,
  stopped = false,
): RunEnd {
  const { agency, formatSummary } = config;
  return summarizeRunEnd({
    runError: error && wordError(t, config, error),
    result: finalEvent && (formatSummary?.(t, finalEvent) ?? plainSummary(finalEvent)),
    noResultMessage: formatSummary && t(`operate:${agency}.summary.noResult`),
    stopped,
  });
}

function plainSummary({ message, outcome }: StageEvent): RunSummary {
  return { text: message, tone: outcome === 'warning' ? 'warning' : 'success', details: NO_DETAILS };
}
