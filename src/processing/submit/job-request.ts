import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { CreateJobInput } from '../../../common/jobs/jobs';
import type { ChosenFiles } from '../../../common/library/file-numbers';
import { type ChosenFile, numbersOf } from '../../lib/files/numbers';
import { parentFolderOf } from '../../lib/files/paths';
import { createJob, type JobPostResult, type RunOptions } from '../../lib/jobs/jobs';
import { showJob } from '../tasks/queue-sync';

/* The one request that every way of submitting ends in. */

type JobRequest = CreateJobInput & ChosenFiles;

export type SubmitJob = JobRequest & { agency: TrackedAgency };

interface SubmittableFile extends ChosenFile {
  /** Only false asks for AI first. */
  metadataComplete?: boolean | null;
}

export function buildFolderJob(
  agency: TrackedAgency,
  folder: string,
  files: readonly (SubmittableFile & { name: string })[],
  options: RunOptions,
): SubmitJob {
  return { agency, folder, options, ...partFiles(files, ({ name }) => name) };
}

/** The job's folder is only shown; its files are full paths. */
export function buildAcrossFoldersJob(
  agency: TrackedAgency,
  files: readonly SubmittableFile[],
  options: RunOptions,
): SubmitJob {
  const folder = files[0] ? parentFolderOf(files[0].path) : '';
  return { agency, folder, options, ...partFiles(files, ({ path }) => path) };
}

/** Incomplete files go by their paths in any case. */
function partFiles<File extends SubmittableFile>(
  files: readonly File[],
  readyAs: (file: File) => string,
): Pick<JobRequest, 'intent' | 'files' | 'readyFiles' | 'numbers'> {
  const incomplete = files.filter((file) => file.metadataComplete === false).map(({ path }) => path);
  const ready = files.filter((file) => file.metadataComplete !== false).map(readyAs);
  const numbers = numbersOf(files);
  if (incomplete.length === 0) return { intent: 'submit-only', files: ready, numbers };
  const readyFiles = ready.length > 0 && { readyFiles: ready };
  return { intent: 'tavik-submit', files: incomplete, ...readyFiles, numbers };
}

/** Rejects only when the server cannot be reached. */
export async function postJob(input: JobRequest): Promise<JobPostResult> {
  const result = await createJob(input);
  if ('jobId' in result) void showJob(result.jobId);
  return result;
}

/** False also for a job whose files were all left to their schedule: there is nothing to look at. */
export function shouldOpenProcessingPanel(result?: JobPostResult | null): boolean {
  if (!result || !('jobId' in result)) return false;
  return !result.coverage || result.coverage.queued > 0 || result.coverage.alreadyInFlight > 0;
}
