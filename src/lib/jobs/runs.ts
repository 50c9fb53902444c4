import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { BatchProgress, BatchStatus } from '../../../common/ai/batch';
import type { CaptchaSolution, PipelineRequest } from '../../../common/jobs/pipeline';
import { sendRequest } from '../client/api';
import { readEventStream } from '../client/event-stream';
import { askQuietly } from './queue';

/* Starting, following and stopping the runs of the server: an AI batch, or the pipeline of a tracked agency. */

const pipeline = (agency: TrackedAgency, action: string) => `/api/microstock/${agency}/pipeline/${action}`;

/** The answer is the run's event stream. Leaving it does not stop the run. */
export function openPipelineStart(agency: TrackedAgency, request: PipelineRequest, signal: AbortSignal) {
  return sendRequest(pipeline(agency, 'start'), { method: 'POST', body: request, signal });
}

/** Replays the current or last run from its beginning. */
export function openPipelineEvents(agency: TrackedAgency, signal: AbortSignal): Promise<Response> {
  return sendRequest(pipeline(agency, 'events'), { signal });
}

export async function requestPipelineStop(agency: TrackedAgency): Promise<{ nothingRan: boolean }> {
  const answer = await askQuietly(pipeline(agency, 'stop'), { method: 'POST' });
  return { nothingRan: answer?.status === 404 };
}

/** Undefined when the server could not be asked. */
export async function isPipelineRunning(agency: TrackedAgency): Promise<boolean | undefined> {
  const answer = await askQuietly<{ running?: boolean }>(pipeline(agency, 'status'));
  return answer?.ok ? answer.body?.running : undefined;
}

/** "not-asked": no check waits any more, as when it was answered from another window. */
export async function sendCaptchaSolution(body: CaptchaSolution): Promise<'sent' | 'not-asked' | 'failed'> {
  const answer = await askQuietly('/api/captcha/solve', { method: 'POST', body });
  if (answer?.ok) return 'sent';
  return answer?.status === 404 ? 'not-asked' : 'failed';
}

export function openAiBatch(
  body: { paths: string[]; keywordsOverride?: string; onlyMissing?: boolean },
  signal: AbortSignal,
) {
  return sendRequest('/api/ai/batch', { method: 'POST', body, signal });
}

/** Replays the running or last batch from its beginning. */
export function openAiBatchEvents(signal: AbortSignal): Promise<Response> {
  return sendRequest('/api/ai/batch/events', { signal });
}

export async function requestAiBatchStop(): Promise<void> {
  await askQuietly('/api/ai/batch/stop', { method: 'POST' });
}

export async function fetchAiBatchStatus(): Promise<BatchStatus | null> {
  const answer = await askQuietly<BatchStatus>('/api/ai/batch/status');
  return answer?.ok ? answer.body : null;
}

/** False also while the AI works on a single file, which has no events of its own. */
export function isBatch(
  status: BatchStatus | null,
): status is Extract<BatchStatus, { pendingPaths: string[] }> {
  return status !== null && 'pendingPaths' in status;
}

/** Hands over the events of one batch, up to and including its "batch_done". */
export function readAiBatchStream(
  reader: ReadableStreamDefaultReader<Uint8Array>,
  signal: AbortSignal,
  onEvent: (event: BatchProgress) => void,
): Promise<void> {
  let isDone = false;
  return readEventStream<BatchProgress>(reader, signal, (event) => {
    if (isDone || signal.aborted) return;
    isDone = event.status === 'batch_done';
    onEvent(event);
  });
}
