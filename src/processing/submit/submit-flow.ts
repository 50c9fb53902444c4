import i18next from 'i18next';
import { agencyKey, type TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { isAiBlockedFor, type SchedulableFile } from '../../lib/agencies/schedule-rules';
import { unsubmittedFilesFor } from '../../lib/agencies/unsubmitted';
import type { RunOptions } from '../../lib/jobs/jobs';
import { type FreshSettings, readSettingsAfresh } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import { jobsLog } from '../tasks/task-store';
import { AGENCY_LABEL_KEYS } from '../tasks/task-views';
import { bulkSubmit } from './bulk-progress';
import { runGates } from './gates';
import {
  runOptionsOf,
  runSubmitOnlyWithProgress,
  shouldOpenProcessingPanel,
  submitAcrossFolders,
  tavikSubmitJob,
} from './post-job';
import { runLocked } from './run-lock';

export interface SubmitRequest {
  agency: TrackedAgency;
  /** Those that the agency has already, or would refuse, are left out here. */
  files: readonly EnrichedFile[];
  /** The folder that all of them lie in; null for the results of a search. */
  folder: string | null;
  /** Over what the settings say. */
  options?: RunOptions;
  /** Called when some of the folder's files go to the AI first. */
  onAiFirst?: () => void;
  /** Incomplete files leave as they are. */
  withoutAi?: boolean;
  /** Hears which files have passed the gates, just before they are sent. */
  onLeaving?: (paths: string[]) => void;
}

/** From the press of a button to the job. Tells whether there is new work to look at. */
export async function submitToAgency(request: SubmitRequest): Promise<boolean> {
  const { agency } = request;
  const hasWork = await runLocked(agency, async () => {
    const candidates = leaveOutAiBlocked(unsubmittedFilesFor(request.files, agency), agency);
    const files = await runGates(agency, candidates);
    const options = files.length > 0 && (await prepareSubmit(agency));
    if (!options) return false;
    request.onLeaving?.(files.map(({ path }) => path));
    return shouldOpenProcessingPanel(await post(request, files, { ...options, ...request.options }));
  });
  return Boolean(hasWork);
}

/** The last step before anything is sent. Null when nothing may be; the user has then been told why. */
export async function prepareSubmit(agency: TrackedAgency): Promise<ReturnType<typeof runOptionsOf> | null> {
  const fresh = await readSubmitSettings();
  if (!fresh) return null;
  if (fresh.switches[agencyKey(agency)] !== false) return runOptionsOf(fresh.settings);
  jobsLog.warn(`${agency} is disabled in Settings`, { op: 'submit' });
  notify.error(i18next.t('operate:submit.asgSkip.disabled', { agency: labelOf(agency) }));
  return null;
}

/** Auto Submit may have been switched off on another device, and a submission cannot be taken back. */
export async function readSubmitSettings(): Promise<FreshSettings | null> {
  try {
    return await readSettingsAfresh();
  } catch (error) {
    jobsLog.warn('settings could not be read, nothing submitted', { op: 'submit', error: String(error) });
    notify.error(i18next.t('operate:submit.settingsUnread'));
    return null;
  }
}

/** Tells the user how many it leaves out. */
export function leaveOutAiBlocked<File extends SchedulableFile>(
  files: readonly File[],
  agency: TrackedAgency,
): File[] {
  const allowed = files.filter((file) => !isAiBlockedFor(file, agency));
  const count = files.length - allowed.length;
  if (count > 0) notify.info(i18next.t('operate:submit.aiLeftOut', { count, agency: labelOf(agency) }));
  return allowed;
}

function post(
  { agency, folder, onAiFirst, withoutAi }: SubmitRequest,
  files: readonly EnrichedFile[],
  options: RunOptions,
) {
  if (folder === null) return submitAcrossFolders(bulkSubmit, agency, files, options);
  const needsAi = (file: EnrichedFile) => !withoutAi && file.metadataComplete === false;
  const incomplete = files.filter(needsAi).map(({ path }) => path);
  const ready = files.filter((file) => !needsAi(file)).map(({ name }) => name);
  if (incomplete.length === 0)
    return runSubmitOnlyWithProgress(bulkSubmit, { agency, folder, files: ready, options });
  onAiFirst?.();
  const job = { agency, folder, files: incomplete, ...(ready.length > 0 && { readyFiles: ready }), options };
  return bulkSubmit.submitWithProgress(agency, files.length, tavikSubmitJob(job));
}

const labelOf = (agency: TrackedAgency) => i18next.t(AGENCY_LABEL_KEYS[agency]);
