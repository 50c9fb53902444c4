/** What the downloads of the runtime and of the models have in common. */
import type { ProvisionProgress } from '../../../../common/ai/llamacpp';
import { errorText } from '../../../lib/error-text';
import { httpRequest } from '../../../lib/http-client';
import { createKeyedQueue } from '../../../lib/turns/one-flight';
import { BYTES_PER_GB, freeSpaceBytes } from '../../core/download/disk';
import { isHttps } from '../../core/download/download-file';
import { LlamacppProvisionError } from './provision-error';

export type ReportProgress = (progress: ProvisionProgress) => void;

/** One writer at a time for the runtime, and one for the model store. */
const writers = createKeyedQueue();
type Place = 'runtime' | 'models';

export function inTurn<Result>(place: Place, write: () => Promise<Result>): Promise<Result> {
  return writers.run(place, write);
}

export function isBeingWritten(place: Place): boolean {
  return writers.size(place) > 0;
}

export async function assertFreeSpace(directory: string, needed: number): Promise<void> {
  const free = await freeSpaceBytes(directory);
  if (free >= needed) return;
  throw new LlamacppProvisionError(
    'disk-space',
    `Needs ${Math.ceil(needed / BYTES_PER_GB)} GB free; ${Math.floor(free / BYTES_PER_GB)} GB available.`,
  );
}

/** Reads a list of files with their digests. Everything downloaded is trusted on its word, hence HTTPS only. */
export async function lookUp(
  subject: 'Release' | 'Repo',
  url: string,
  request: { headers?: Record<string, string>; signal?: AbortSignal },
): Promise<unknown> {
  const failure = (cause: string) =>
    new LlamacppProvisionError('download', `${subject} lookup failed: ${cause}`);
  const fail = (error: unknown) => {
    throw failure(errorText(error));
  };
  // The release API refuses a request that does not name its sender.
  const headers = { 'User-Agent': 'Corvalo', ...request.headers };
  const answer = await httpRequest(url, { ...request, headers }).catch(fail);
  const text = await answer.text().catch(fail);
  if (!isHttps(answer.url)) throw failure(`Redirect downgraded to http: ${answer.url}`);
  if (!answer.ok) throw failure(`HTTP ${answer.status}`);
  return JSON.parse(text);
}
