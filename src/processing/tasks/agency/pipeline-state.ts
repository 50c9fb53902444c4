import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type {
  CaptchaChallenge,
  PipelineEvent,
  PipelineStage,
  PipelineSummary,
} from '../../../../common/jobs/pipeline';

/** What the page knows of an agency's current or last run. */
export interface PipelineRunState {
  /** A run is being started or read. */
  isRunning: boolean;
  agency: TrackedAgency | null;
  folder: string | null;
  totalFiles: number;
  stage: PipelineStage | null;
  stageMessage: string;
  browserStep: string | null;
  events: PipelineEvent[];
  captcha: CaptchaChallenge | null;
  summary: PipelineSummary | null;
  /** Of the whole run or, while it goes on, of a batch. */
  error: string | null;
  /** Told by the last word of a run that has not completed: whether somebody stopped it, or it failed. */
  isStopped?: boolean;
  uploadProgress: { completed: number; total: number } | null;
  batchSubmittedCount: number;
  submittedFiles: number;
  /** Of all chunks that are not submitted. */
  chunkUploaded: number;
  runId?: string;
  dryRun?: boolean;
  /** The start was refused because the agency's slot is taken. That is no failure. */
  startRefusedBusy?: boolean;
}

export const IDLE_PIPELINE: PipelineRunState = {
  isRunning: false,
  agency: null,
  folder: null,
  totalFiles: 0,
  stage: null,
  stageMessage: '',
  browserStep: null,
  events: [],
  captcha: null,
  summary: null,
  error: null,
  uploadProgress: null,
  batchSubmittedCount: 0,
  submittedFiles: 0,
  chunkUploaded: 0,
};

export const STARTING = { isRunning: true, stage: 'scanning', stageMessage: 'Starting pipeline…' } as const;

export function applyPipelineEvent(state: PipelineRunState, event: PipelineEvent): PipelineRunState {
  return { ...state, events: [...state.events, event], ...changesOf(state, event) };
}

/** The time of its "pipeline:started", which tells one run from the next. */
export function runStampOf({ events }: PipelineRunState): number | undefined {
  const started = events.findLast(({ type }) => type === 'pipeline:started');
  return started?.type === 'pipeline:started' ? started.timestamp : undefined;
}

function changesOf(state: PipelineRunState, event: PipelineEvent): Partial<PipelineRunState> {
  switch (event.type) {
    case 'pipeline:started':
      return {
        ...STARTING,
        totalFiles: event.totalFiles ?? 0,
        folder: event.folder || state.folder,
        runId: event.runId,
        dryRun: event.dryRun,
        browserStep: null,
        summary: null,
        error: null,
        isStopped: undefined,
        uploadProgress: null,
        captcha: null,
        submittedFiles: 0,
        chunkUploaded: 0,
      };
    case 'pipeline:stage-changed':
      return { stage: event.stage ?? state.stage, stageMessage: event.message ?? '', captcha: null };
    case 'pipeline:browser-status':
      return {
        browserStep: event.browserStep ?? null,
        stageMessage: event.message ?? '',
        // A run that has moved on needs no answer any more, wherever the user gave it.
        captcha: event.browserStep === 'captcha' ? state.captcha : null,
      };
    case 'pipeline:upload-progress': {
      const { completed = 0, total = 0 } = event;
      const before = state.uploadProgress?.completed ?? 0;
      // A chunk that counts anew adds to the one before. One that was submitted is counted already.
      const earlier = state.chunkUploaded - (completed < before ? 0 : before);
      return { uploadProgress: { completed, total }, chunkUploaded: Math.max(0, earlier) + completed };
    }
    case 'pipeline:batch-submitted':
      return {
        batchSubmittedCount: state.batchSubmittedCount + 1,
        submittedFiles: state.submittedFiles + (event.submitted ?? 0),
        chunkUploaded: 0,
      };
    case 'pipeline:completed':
      return {
        isRunning: false,
        stage: 'completed',
        summary: event.summary ?? null,
        stageMessage: ('message' in event && String(event.message)) || 'Pipeline completed.',
      };
    case 'pipeline:error': {
      const error = event.error || 'Unknown error';
      // That of a batch: the run goes on with the next one.
      if (event.stopped === undefined) return { error };
      return { isRunning: false, error, stage: event.stage ?? 'error', isStopped: event.stopped };
    }
    case 'pipeline:stopped':
      return { isRunning: false, isStopped: true, summary: event.summary ?? state.summary };
    case 'captcha:show': {
      const { type: _, ...captcha } = event;
      return { captcha, stageMessage: 'CAPTCHA requires manual input' };
    }
    default:
      return {};
  }
}
