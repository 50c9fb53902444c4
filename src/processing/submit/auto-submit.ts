import { t } from 'i18next';
import { useEffect, useSyncExternalStore } from 'react';
import { agencyKey, type TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import {
  type AutoSubmitConfig,
  autoSubmitEnabledAt,
  getAllWatchedRoots,
  parseAutoSubmitConfig,
  useAutoSubmitConfig,
  type WatchedRoot,
} from '../../lib/agencies/auto-submit-config';
import { refusesAiWork } from '../../lib/agencies/schedule-rules';
import { leaveOutLimited } from '../../lib/agencies/submit-limits';
import { unsubmittedFilesFor } from '../../lib/agencies/unsubmitted';
import { readSettingsAfresh } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import { createStore, useField } from '../../lib/view/store';
import { useLatest } from '../../lib/view/use-latest';
import { useClosePending } from '../closing';
import { jobsLog } from '../tasks/task-store';
import { leaveOutAiBlocked } from './gates';
import { runOptionsOf } from './run-options';

/* A timer for each marked folder and agency. They run only in this page, and only once the user has started them. */

interface AutoSubmitActions {
  /** The folder's own files as they are now, whether it is open or not. */
  getFiles(folder: string): Promise<readonly EnrichedFile[]>;
  isFolderAiGenerated(folder: string): Promise<boolean>;
  submitFiles(
    agency: TrackedAgency,
    folder: string,
    options: { files: string[]; dryRun: boolean; headless: boolean },
  ): void;
}

interface Timer extends WatchedRoot {
  handle: ReturnType<typeof setInterval>;
  lastSubmitMs?: number;
  isLooking?: boolean;
}

const MINUTE_MS = 60_000;
const RESUBMIT_GUARD_MS = 120_000;
const SUBMITTING_MARK_MS = 30_000;

const timers = new Map<string, Timer>();
/** `moment` moves on whenever a countdown or a mark may have changed. */
const state = createStore<{ running: boolean; config: AutoSubmitConfig; moment: number }>({
  running: false,
  config: {},
  moment: 0,
});

const keyOf = (folder: string, agency: TrackedAgency) => `${folder}::${agency}`;
const showAgain = () => state.set({ moment: state.get().moment + 1 });

/** For every folder and agency at once. */
export const toggleAutoSubmit = () => state.set({ running: !state.get().running });

/** Until the user starts it in this page, no mark sends anything from here. */
export const useIsAutoSubmitOn = () => useField(state, 'running');

/** The marks for the rows of a long list, which should not each ask for the settings. */
export const useAutoSubmitMarks = () => useField(state, 'config');

interface AutoSubmitStatus {
  running: boolean;
  /** Minutes, counted from the last submission. Null where nothing is sent by itself. */
  countdown: number | null;
  isSubmitting: boolean;
}

export function useAutoSubmitStatus(folder: string | null, agency: TrackedAgency): AutoSubmitStatus {
  const { running } = useSyncExternalStore(state.subscribe, state.get);
  const timer = folder === null ? undefined : timers.get(keyOf(folder, agency));
  if (timer?.lastSubmitMs === undefined)
    return { running, countdown: timer?.intervalMin ?? null, isSubmitting: false };
  const since = Date.now() - timer.lastSubmitMs;
  const countdown = Math.max(0, Math.ceil(timer.intervalMin - since / MINUTE_MS));
  return { running, countdown, isSubmitting: since < SUBMITTING_MARK_MS };
}

/** Once for a page. */
export function useAutoSubmitTimers(actions: AutoSubmitActions): void {
  const latest = useLatest(actions);
  const { config } = useAutoSubmitConfig();
  const { closePending } = useClosePending();
  const isOn = useField(state, 'running') && !closePending;

  useEffect(() => {
    state.set({ config });
    keepTimers(isOn ? getAllWatchedRoots(config) : [], (timer) => void tick(timer, latest.current));
  }, [config, isOn]);

  useEffect(() => {
    const clock = setInterval(showAgain, MINUTE_MS);
    return () => {
      clearInterval(clock);
      keepTimers([], () => {});
    };
  }, []);
}

/** A timer whose interval stays goes on; any other begins anew. */
function keepTimers(roots: readonly WatchedRoot[], fire: (timer: Timer) => void): void {
  const wanted = new Map(roots.map((root) => [keyOf(root.folder, root.agency), root]));
  for (const [key, { folder, intervalMin, handle }] of timers) {
    if (wanted.get(key)?.intervalMin === intervalMin) continue;
    clearInterval(handle);
    timers.delete(key);
    tellOfQuestion(folder, false);
  }
  for (const [key, root] of wanted) {
    if (timers.has(key)) continue;
    const timer: Timer = { ...root, handle: setInterval(() => fire(timer), root.intervalMin * MINUTE_MS) };
    timers.set(key, timer);
  }
  showAgain();
}

async function tick(timer: Timer, actions: AutoSubmitActions): Promise<void> {
  const { folder, agency, lastSubmitMs = Number.NEGATIVE_INFINITY } = timer;
  const firedAt = Date.now();
  if (timer.isLooking || firedAt - lastSubmitMs < RESUBMIT_GUARD_MS) return;
  timer.isLooking = true;
  try {
    if (refusesAiWork(agency) && (await actions.isFolderAiGenerated(folder))) return;
    const listed = await actions.getFiles(folder);
    const known = listed.filter(({ mayBeNew }) => !mayBeNew);
    tellOfQuestion(folder, known.length < listed.length);
    const ready = known.filter((file) => file.metadataComplete === true);
    const unsubmitted = await leaveOutLimited(agency, unsubmittedFilesFor(ready, agency));
    if (unsubmitted.length === 0) return;
    // Nobody is watching, and the page's settings may be days old.
    const { settings, switches } = await readSettingsAfresh();
    const isWanted =
      timers.get(keyOf(folder, agency)) === timer &&
      switches[agencyKey(agency)] !== false &&
      autoSubmitEnabledAt(parseAutoSubmitConfig(settings.autoSubmitConfig), folder, agency);
    const files = isWanted ? leaveOutAiBlocked(unsubmitted, agency).map(({ name }) => name) : [];
    if (files.length === 0) return;
    timer.lastSubmitMs = firedAt;
    setTimeout(showAgain, SUBMITTING_MARK_MS);
    actions.submitFiles(agency, folder, { files, ...runOptionsOf(settings) });
  } catch (error) {
    jobsLog.warn(`auto-submit of ${folder} to ${agency} skipped`, {
      op: 'auto-submit',
      error: String(error),
    });
  } finally {
    timer.isLooking = false;
    showAgain();
  }
}

/** The folder itself asks, but nobody may open it for days. */
export function tellOfQuestion(folder: string, isOpen: boolean): void {
  const id = `auto-submit-question:${folder}`;
  if (isOpen)
    notify.warning(t('operate:auto.mayBeNew', { folder }), { id, duration: Number.POSITIVE_INFINITY });
  else notify.dismiss(id);
}
