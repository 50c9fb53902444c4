import i18next from 'i18next';
import { agencyKey, type TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { unsubmittedFilesFor, withoutSubmittedClips } from '../../lib/agencies/unsubmitted';
import { pageQueryClient } from '../../lib/client/query-client';
import { filesAsStored, haveAllLeft } from '../../lib/files/files-as-stored';
import { numbersOf } from '../../lib/files/numbers';
import type { JobPostResult, RunOptions } from '../../lib/jobs/jobs';
import type { AgencySwitches } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import { jobsLog } from '../tasks/task-store';
import { bulkSubmit } from './bulk-progress';
import { leaveOutAiBlocked, runGates } from './gates';
import {
  buildAcrossFoldersJob,
  buildFolderJob,
  postJob,
  type SubmitJob,
  shouldOpenProcessingPanel,
  submitOnlyJob,
  tavikSubmitJob,
} from './job-request';
import { runLocked } from './run-lock';
import { prepareSubmit } from './run-options';

/* From the press of an agency's button to its job. */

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

/** Tells whether there is new work to look at. */
export async function submitToAgency(request: SubmitRequest): Promise<boolean> {
  const { agency } = request;
  const hasWork = await runLocked(agency, async () => {
    const pressed = withoutSubmittedClips(request.files, [agency]);
    const chosen = await filesAsStored(pressed, { toSubmit: true });
    if (haveAllLeft(pressed, chosen)) return false;
    const candidates = leaveOutAiBlocked(unsubmittedFilesFor(chosen, agency), agency);
    const files = await runGates(agency, candidates, request);
    if (files?.length === 0) notify.info(i18next.t('operate:submit.asgNothingSent'));
    const options = files?.length && (await prepareSubmit(agency));
    if (!files || !options) return false;
    request.onLeaving?.(files.map(({ path }) => path));
    return shouldOpenProcessingPanel(await send(request, files, { ...options, ...request.options }));
  });
  return Boolean(hasWork);
}

function send(
  { agency, folder, onAiFirst, withoutAi }: SubmitRequest,
  files: readonly EnrichedFile[],
  options: RunOptions,
): Promise<JobPostResult | null> {
  if (folder === null) return submitAcrossFolders(agency, files, options);
  if (withoutAi) {
    const names = files.map(({ name }) => name);
    return runSubmitOnlyWithProgress({ agency, folder, files: names, options, numbers: numbersOf(files) });
  }
  const job = buildFolderJob(agency, folder, files, options);
  if (job.intent === 'submit-only') return runSubmitOnlyWithProgress(job);
  onAiFirst?.();
  return bulkSubmit.submitWithProgress(agency, files.length, tavikSubmitJob(job));
}

async function submitAcrossFolders(
  agency: TrackedAgency,
  files: readonly EnrichedFile[],
  options: RunOptions,
): Promise<JobPostResult | null> {
  refuseIfDisabled(agency, 'submit-across-folders');
  const job = buildAcrossFoldersJob(agency, files, options);
  const line = `submitAcrossFolders: intent=${job.intent} agency=${agency} files=${files.length} folder=${job.folder}`;
  jobsLog.debug(line, { op: 'submit-across-folders' });
  return bulkSubmit.submitWithProgress(agency, files.length, postJob(job));
}

async function runSubmitOnlyWithProgress(job: Omit<SubmitJob, 'intent'>): Promise<JobPostResult | null> {
  const { agency, folder, files } = job;
  refuseIfDisabled(agency, 'submit-only');
  jobsLog.debug(`submit-only: agency=${agency} folder=${folder} files=${files.length}`, {
    op: 'submit-only',
  });
  return bulkSubmit.submitWithProgress(agency, files.length, submitOnlyJob(job));
}

function refuseIfDisabled(agency: TrackedAgency, op: string): void {
  if (isAgencyEnabledCached(agency)) return;
  const error = new AgencyDisabledError(agency);
  jobsLog.warn(error.message, { op });
  throw error;
}

/** Asks nobody: the server refuses a switched-off agency in any case. */
function isAgencyEnabledCached(agency: TrackedAgency): boolean {
  return pageQueryClient()?.getQueryData<AgencySwitches>(['agency-enabled'])?.[agencyKey(agency)] !== false;
}

class AgencyDisabledError extends Error {
  readonly code = 'AGENCY_DISABLED';
  readonly agency: TrackedAgency;

  constructor(agency: TrackedAgency) {
    super(`${agency} is disabled in Settings`);
    this.name = 'AgencyDisabledError';
    this.agency = agency;
  }
}
