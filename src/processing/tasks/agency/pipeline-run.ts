import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { PipelineEvent, PipelineRequest } from '../../../../common/jobs/pipeline';
import { isRecord } from '../../../../common/json';
import { sleep } from '../../../../common/within';
import { errorMessageOf, ServerError } from '../../../lib/client/api';
import { readEventStream } from '../../../lib/client/event-stream';
import {
  isPipelineRunning,
  openPipelineEvents,
  openPipelineStart,
  requestPipelineStop,
} from '../../../lib/jobs/runs';
import { applyPipelineEvent, IDLE_PIPELINE, type PipelineRunState, STARTING } from './pipeline-state';

const STOP_POLL_MS = 1000;
const STOP_POLLS = 5;

/** The page's end of one agency's runs. It reads one stream at a time. */
export interface PipelineRun {
  /** Resolves at the end of the run's stream. Ignored while an earlier start has not come to that. */
  startPipeline(request: PipelineRequest): Promise<void>;
  /** Joins the run that is going, from its first event. */
  subscribePipeline(): Promise<void>;
  /** Only asks: the run ends through its stream. */
  stopPipeline(): Promise<{ nothingRan: boolean }>;
}

function isPreviousRunClosing(status: number, body: unknown): boolean {
  if (status !== 409 || !isRecord(body) || typeof body.error !== 'string') return false;
  return body.error === 'submit.previousRunClosing' || body.error.startsWith('Pipeline already running for ');
}

export function createPipelineRun(
  agency: TrackedAgency,
  onChange: (state: PipelineRunState, newEvents: PipelineEvent[]) => void,
): PipelineRun {
  let state = IDLE_PIPELINE;
  let stream: AbortController | undefined;
  let start: AbortController | undefined;

  const set = (next: PipelineRunState, newEvents: PipelineEvent[] = []) => {
    state = next;
    onChange(state, newEvents);
  };

  const begin = (first: Partial<PipelineRunState>) => {
    stream?.abort();
    stream = new AbortController();
    set({ ...IDLE_PIPELINE, agency, ...first });
    return stream;
  };

  const read = async (own: AbortController, open: () => Promise<Response | undefined>) => {
    try {
      const response = await open();
      if (!response?.ok || !response.body) return;
      await readEventStream<PipelineEvent>(response.body.getReader(), own.signal, (event) => {
        if (stream === own) set(applyPipelineEvent(state, event), [event]);
      });
    } catch (error) {
      const text = errorMessageOf(error);
      if (stream === own && state.isRunning) set({ ...state, isRunning: false, error: text });
    } finally {
      // The state of a stream that was aborted belongs to its successor by now.
      if (stream === own && state.isRunning) set({ ...state, isRunning: false });
    }
  };

  const awaitEnd = async (own: AbortController | undefined) => {
    for (let asked = 0; asked < STOP_POLLS; asked++) {
      await sleep(STOP_POLL_MS);
      if (stream !== own || !state.isRunning) return;
      if ((await isPipelineRunning(agency)) === false && stream === own) set({ ...state, isRunning: false });
    }
  };

  return {
    async startPipeline(request) {
      if (start && !start.signal.aborted) return;
      const own = begin({ ...STARTING, folder: request.folder });
      start = own;
      await read(own, async () => {
        const response = await openPipelineStart(agency, request, own.signal);
        if (response.ok) return response;
        const { status, statusText } = response;
        const body: unknown = await response.json().catch(() => ({ error: statusText || undefined }));
        if (!isPreviousRunClosing(status, body)) {
          throw new ServerError({ ok: false, status, body }, 'Pipeline failed to start');
        }
        if (stream === own) set({ ...IDLE_PIPELINE, startRefusedBusy: true });
        return undefined;
      });
      if (start === own) start = undefined;
    },

    subscribePipeline() {
      const own = begin({ isRunning: true, stageMessage: 'Reconnecting to pipeline…' });
      return read(own, () => openPipelineEvents(agency, own.signal));
    },

    stopPipeline() {
      const asked = requestPipelineStop(agency);
      // Shutterstock might take half a file for a whole one, so what is on its way there is sent to its end.
      const isSending = agency === 'shutterstock' && state.stage === 'uploading';
      const stageMessage = `Pipeline stopped.${isSending ? ' Files in progress are still being sent.' : ''}`;
      set({ ...state, stageMessage });
      void awaitEnd(stream);
      return asked;
    },
  };
}
