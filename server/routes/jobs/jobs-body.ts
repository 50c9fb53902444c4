import { posix, win32 } from 'node:path';
import { isTrackedAgency } from '../../../common/agencies/agencies';
import { validateJobOverride } from '../../../common/agencies/content-type';
import type { CreateJobInput } from '../../../common/jobs/jobs';
import { JOB_INTENTS } from '../../../common/jobs/jobs';
import type { ScheduleKey } from '../../../common/jobs/schedule';
import { isAbsoluteEntry } from '../../../common/jobs/submit-file-key';
import { isRecord } from '../../../common/json';
import { textListOf, textOf } from '../../lib/http/request-values';

type JobRequest = { input: CreateJobInput } | { code: string; message: string };

/** Reads the body of a request for a job; the first check that fails answers. */
export function parseJobRequest(body: Record<string, unknown>): JobRequest {
  const intent = JOB_INTENTS.find((known) => known === body.intent);
  if (!intent) return { code: 'jobs.invalidIntent', message: `Invalid intent: ${asSent(body.intent)}` };

  const files = textListOf(body.files ?? []);
  const folder = textOf(body.folder) || folderOf(files ?? []);
  if (!folder) return { code: 'jobs.missingFolder', message: "Missing 'folder'" };

  const readyFiles = textListOf(body.readyFiles ?? []);
  const needsFiles = intent === 'ai-only' || intent === 'submit-only';
  if (!files || !readyFiles || (needsFiles && files.length === 0)) {
    return { code: 'jobs.missingFiles', message: "Missing or empty 'files' array" };
  }

  const override = validateJobOverride(intent, body.agency, body.options);
  if (!override.ok) return { code: 'jobs.invalidContentTypeOverride', message: override.error };

  const agency = isTrackedAgency(body.agency) ? body.agency : undefined;
  if (body.agency && !agency && (intent === 'submit-only' || intent === 'tavik-submit')) {
    return { code: 'jobs.invalidAgency', message: `Invalid agency: ${asSent(body.agency)}` };
  }

  const options = body.options ?? {};
  if (!isRecord(options)) return { code: 'jobs.createFailed', message: "'options' must be an object" };
  const scheduleKeys = parseScheduleKeys(body.scheduleKeys);
  return { input: { intent, agency, folder, files, readyFiles, options, scheduleKeys } };
}

/** All keys or none. */
export function parseScheduleKeys(value: unknown): ScheduleKey[] | undefined {
  const isKey = (key: unknown) =>
    isRecord(key) && typeof key.filePath === 'string' && typeof key.agency === 'string';
  return Array.isArray(value) && value.length > 0 && value.every(isKey) ? value : undefined;
}

/** A refused value, for the sentence that refuses it. */
export function asSent(value: unknown): string {
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/** A request of full paths only, such as one across folders, need not name a folder. */
function folderOf(files: readonly string[]): string {
  const [first] = files;
  if (!first || !files.every(isAbsoluteEntry)) return '';
  return (first.startsWith('/') ? posix : win32).dirname(first);
}
