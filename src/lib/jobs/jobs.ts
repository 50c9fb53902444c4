import { t } from 'i18next';
import type { CreateJobInput, InterruptedJob, Job, JobCoverage } from '../../../common/jobs/jobs';
import { isRecord } from '../../../common/json';
import type { ChosenFiles } from '../../../common/library/file-numbers';
import { callServer, describeServerError, fetchJson } from '../client/api';

export type RunOptions = {
  dryRun?: boolean;
  headless?: boolean;
  force?: boolean;
  contentTypeOverride?: string;
};

export type JobPostResult =
  { jobId: string; status: number; coverage?: JobCoverage } | { error: string | null; status: number };

/** A refusal is a result; only an unreachable server rejects. */
export async function createJob(input: CreateJobInput & ChosenFiles): Promise<JobPostResult> {
  const { ok, status, body } = await callServer<{ job?: Partial<Job>; coverage?: unknown; error?: unknown }>(
    '/api/jobs',
    { method: 'POST', body: input },
  );
  const jobId = body?.job?.id;
  if (ok && typeof jobId === 'string' && jobId) {
    const coverage = parseJobCoverage(body?.coverage);
    return { jobId, status, ...(coverage && { coverage }) };
  }
  const isWorded = isRecord(body?.error) && body.error.message;
  const error = isWorded ? describeServerError(body, t) : body?.error;
  return { error: typeof error === 'string' ? error : null, status };
}

function parseJobCoverage(value: unknown): JobCoverage | undefined {
  if (!isRecord(value)) return undefined;
  const { requested, queued, alreadyInFlight, scheduledSkipped } = value;
  const coverage = { requested, queued, alreadyInFlight, scheduledSkipped };
  const isCount = (count: unknown) => Number.isInteger(count) && (count as number) >= 0;
  return Object.values(coverage).every(isCount) ? (coverage as JobCoverage) : undefined;
}

export function fetchJobs(): Promise<{ jobs?: Job[] }> {
  return fetchJson('/api/jobs');
}

export async function stopAllJobs(): Promise<void> {
  const { ok, status } = await callServer('/api/jobs/stop-all', { method: 'POST' });
  if (!ok) throw new Error(`HTTP ${status}`);
}

export async function fetchInterruptedJobs(): Promise<InterruptedJob[]> {
  const { status, body } = await callServer<{ jobs?: InterruptedJob[] }>('/api/jobs/interrupted');
  if (body === null) throw new Error(`HTTP ${status}`);
  return body.jobs ?? [];
}

export async function answerInterruptedJobs(answer: 'resume' | 'discard'): Promise<void> {
  await fetchJson(`/api/jobs/interrupted/${answer}`, { method: 'POST' });
}
