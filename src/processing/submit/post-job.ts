import { agencyKey, type TrackedAgency } from '../../../common/agencies/agencies';
import type { CreateJobInput } from '../../../common/jobs/jobs';
import { getClientLogger } from '../../lib/client/client-log';
import { pageQueryClient } from '../../lib/client/query-client';
import { parentFolderOf } from '../../lib/files/paths';
import { createJob, type JobPostResult, type RunOptions } from '../../lib/jobs/jobs';
import type { AgencySwitches, SettingsMap } from '../../lib/settings/settings';
import { showJob } from '../tasks/queue-sync';

/** The one request that every way of submitting ends in. */

/** Each call sends the request. It rejects only when the server cannot be reached. */
export type JobExecutor = () => Promise<JobPostResult>;

/** Shows the wait for a request, and what came of it. Null when no job was made. */
export interface SubmitProgress {
  submitWithProgress(
    agency: TrackedAgency,
    fileCount: number,
    post: JobExecutor,
  ): Promise<JobPostResult | null>;
}

interface SubmittableFile {
  path: string;
  /** Only false asks for AI first. */
  metadataComplete?: boolean | null;
}

const log = getClientLogger('jobs');

export class AgencyDisabledError extends Error {
  readonly code = 'AGENCY_DISABLED';
  readonly agency: TrackedAgency;

  constructor(agency: TrackedAgency) {
    super(`${agency} is disabled in Settings`);
    this.name = 'AgencyDisabledError';
    this.agency = agency;
  }
}

export function postJob(input: CreateJobInput): JobExecutor {
  return async () => {
    const result = await createJob(input);
    if ('jobId' in result) void showJob(result.jobId);
    return result;
  };
}

type Request = Omit<CreateJobInput, 'intent'>;

export const tavikSubmitJob = (request: Request) => postJob({ ...request, intent: 'tavik-submit' });
export const submitOnlyJob = (request: Request) => postJob({ ...request, intent: 'submit-only' });

export function runOptionsOf(settings: SettingsMap): { dryRun: boolean; headless: boolean } {
  return { dryRun: settings.submission_dryrun === '1', headless: settings.submission_headless !== '0' };
}

export function withContentTypeOverride(options: RunOptions, override?: string | null): RunOptions {
  return typeof override === 'string' ? { ...options, contentTypeOverride: override } : options;
}

/** False also for a job whose files were all left to their schedule: there is nothing to look at. */
export function shouldOpenProcessingPanel(result?: JobPostResult | null): boolean {
  if (!result || !('jobId' in result)) return false;
  return !result.coverage || result.coverage.queued > 0 || result.coverage.alreadyInFlight > 0;
}

/** Asks nobody: the server refuses a switched-off agency in any case. */
export function isAgencyEnabledCached(agency: TrackedAgency): boolean {
  return pageQueryClient()?.getQueryData<AgencySwitches>(['agency-enabled'])?.[agencyKey(agency)] !== false;
}

/** The job's folder is only shown; its files are full paths. */
export function buildAcrossFoldersJob(
  agency: TrackedAgency,
  files: readonly SubmittableFile[],
  options: RunOptions,
): CreateJobInput {
  const job = { agency, folder: files[0] ? parentFolderOf(files[0].path) : '', options };
  const incomplete = files.filter((file) => file.metadataComplete === false).map(({ path }) => path);
  const ready = files.filter((file) => file.metadataComplete !== false).map(({ path }) => path);
  if (incomplete.length === 0) return { ...job, intent: 'submit-only', files: ready };
  return {
    ...job,
    intent: 'tavik-submit',
    files: incomplete,
    ...(ready.length > 0 && { readyFiles: ready }),
  };
}

export async function submitAcrossFolders(
  progress: SubmitProgress,
  agency: TrackedAgency,
  files: readonly SubmittableFile[],
  options: RunOptions,
): Promise<JobPostResult | null> {
  if (files.length === 0) return null;
  refuseIfDisabled(agency, 'submit-across-folders');
  const job = buildAcrossFoldersJob(agency, files, options);
  const line = `submitAcrossFolders: intent=${job.intent} agency=${agency} files=${files.length} folder=${job.folder}`;
  log.debug(line, { op: 'submit-across-folders' });
  return progress.submitWithProgress(agency, files.length, postJob(job));
}

export async function runSubmitOnlyWithProgress(
  progress: SubmitProgress,
  request: { agency: TrackedAgency; folder: string; files: string[]; options: RunOptions },
): Promise<JobPostResult | null> {
  const { agency, folder, files } = request;
  refuseIfDisabled(agency, 'submit-only');
  log.debug(`submit-only: agency=${agency} folder=${folder} files=${files.length}`, { op: 'submit-only' });
  return progress.submitWithProgress(agency, files.length, submitOnlyJob(request));
}

function refuseIfDisabled(agency: TrackedAgency, op: string): void {
  if (isAgencyEnabledCached(agency)) return;
  const error = new AgencyDisabledError(agency);
  log.warn(error.message, { op });
  throw error;
}
