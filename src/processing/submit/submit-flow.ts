import i18next from 'i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { unsubmittedFilesFor, withoutSubmittedClips } from '../../lib/agencies/unsubmitted';
import { filesAsStored, haveAllLeft } from '../../lib/files/files-as-stored';
import type { RunOptions } from '../../lib/jobs/jobs';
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
    const job = buildJob(request, files, { ...options, ...request.options });
    const line = `submit: intent=${job.intent} agency=${agency} files=${files.length} folder=${job.folder}`;
    jobsLog.debug(line, { op: 'submit' });
    if (request.folder !== null && job.intent === 'tavik-submit') request.onAiFirst?.();
    return shouldOpenProcessingPanel(await bulkSubmit.submitWithProgress(agency, files.length, postJob(job)));
  });
  return Boolean(hasWork);
}

function buildJob(
  { agency, folder, withoutAi }: SubmitRequest,
  files: readonly EnrichedFile[],
  options: RunOptions,
): SubmitJob {
  if (folder === null) return buildAcrossFoldersJob(agency, files, options);
  const asTheyAre = files.map((file) => ({ ...file, metadataComplete: true }));
  return buildFolderJob(agency, folder, withoutAi ? asTheyAre : files, options);
}
