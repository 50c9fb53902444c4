import { t } from 'i18next';
import type { UntrackedAgency } from '../../../../common/agencies/agencies';
import type { PipelineEvent, Translatable } from '../../../../common/jobs/pipeline';
import { isRecord } from '../../../../common/json';
import { callServer, describeServerError, sendRequest } from '../../client/api';
import { readEventStream } from '../../client/event-stream';

/** The routes of a run to an untracked agency. All three agencies have the same. */

/** Without `error`, the server gave no reason. */
interface StartRefusal extends Translatable {
  error?: string;
}

/** Null when the run has begun. */
export async function requestRun(
  agency: UntrackedAgency,
  route: string,
  request: object,
): Promise<StartRefusal | null> {
  try {
    const { ok, body } = await callServer(`/api/${agency}/${route}`, { method: 'POST', body: request });
    if (ok) return null;
    if (!isRecord(body)) return {};
    // The guards before every route answer in the envelope.
    const error = isRecord(body.error) ? describeServerError(body, t) : body.error;
    return typeof error === 'string' ? { ...body, error } : {};
  } catch (error) {
    return error instanceof Error ? { error: error.message } : {};
  }
}

/** Null when the server did not say. */
export async function isRunGoing(agency: UntrackedAgency, signal?: AbortSignal): Promise<boolean | null> {
  const answer = await callServer<{ running?: unknown }>(`/api/${agency}/status`, { signal }).catch(
    () => null,
  );
  return answer?.ok && typeof answer.body?.running === 'boolean' ? answer.body.running : null;
}

/** Whether the server took the request. */
export function requestStop(agency: UntrackedAgency): Promise<boolean> {
  return callServer(`/api/${agency}/stop`, { method: 'POST' }).then(
    ({ ok }) => ok,
    () => false,
  );
}

/** The events of the current or the last run, from its beginning. Ends, without a word, also when the stream breaks. */
export async function readRunEvents(
  agency: UntrackedAgency,
  signal: AbortSignal,
  onEvent: (event: PipelineEvent) => void,
): Promise<void> {
  try {
    const { ok, body } = await sendRequest(`/api/${agency}/events`, { signal });
    if (ok && body) await readEventStream(body.getReader(), signal, onEvent);
  } catch {
    // The status route tells when the run is over.
  }
}
