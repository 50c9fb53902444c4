import { t } from 'i18next';
import type { FileProgressStatus, PipelineEvent, PipelineSummary } from '../../../common/jobs/pipeline';
import { DEPENDENCY_FAILED, type QueueTaskStatus } from '../../../common/jobs/queue';
import { readableAiError } from '../../lib/ai/messages';
import { type PipelineRunState, runStampOf } from './agency/pipeline-state';
import { isFinished, isUnderWay, type ProcessingTask, type ProcessingTaskStatus } from './task';
import { appendPipelineLogLine } from './task-log';

/* How the status of a task follows the server's queue and the run behind it. */

export const STUCK_STOPPING_MS = 15_000;

export type RunSummary = Pick<PipelineSummary, 'submitted' | 'failed'> & Partial<PipelineSummary>;
type Outcome = Pick<ProcessingTask, 'status' | 'submittedCount' | 'runCounts' | 'error'>;
type Reconciliation = { action: 'none' } | ({ action: 'adopt' } & Outcome);

/** `followsServer`: the page does not run the task itself, so whatever the server says of it holds. */
export function reconcileTaskStatus(
  local: ProcessingTaskStatus,
  server: QueueTaskStatus,
  followsServer: boolean,
  summary?: RunSummary | null,
  serverError?: string,
): Reconciliation {
  const error = server === 'error' && serverError ? { error: serverError } : {};
  if (local === 'error' && server === 'done') return { action: 'none' };
  // The stop may have come from another page, and the run's last words have looked like any other end.
  const wasStopped = server === 'stopped' && (local === 'done' || local === 'error');
  if (wasStopped || (isUnderWay({ status: local }) && isFinished({ status: server }))) {
    return { action: 'adopt', ...runOutcomeToStatus(server, summary), ...error };
  }
  return followsServer && local !== server
    ? { action: 'adopt', status: server, ...error }
    : { action: 'none' };
}

function runOutcomeToStatus(status: ProcessingTaskStatus, summary?: RunSummary | null): Outcome {
  if (!summary) return { status };
  const { submitted, failed, limited = 0, skipped = 0, incomplete } = summary;
  const deferred = limited + skipped;
  const attempted = summary.totalFiles ?? submitted + failed + deferred;
  return {
    status: status === 'done' && submitted === 0 && failed > 0 ? 'error' : status,
    submittedCount: submitted,
    runCounts: { attempted, succeeded: submitted, failed, deferred, incomplete },
  };
}

/** With Auto Submit off a run submits nothing: what has arrived is what went well. */
export function summaryFor(
  { type, pipelineOptions }: Pick<ProcessingTask, 'type' | 'pipelineOptions'>,
  summary: PipelineSummary | null,
): PipelineSummary | null {
  if (!summary || !pipelineOptions.dryRun) return summary;
  const { totalFiles, uploaded, failed, limited, skipped } = summary;
  // What its page has not got ready waits there without texts.
  if (type === 'adobe' && failed > 0) return summary;
  // Getty may get a file ready or not. At Shutterstock a CSV that has not arrived counts as failed, too.
  const submitted = type === 'getty' ? Math.min(uploaded, totalFiles - failed - limited - skipped) : uploaded;
  return { ...summary, submitted };
}

/** The same task when nothing changes. `applied` remembers the run that has finished a task, so none does it twice. */
export function applyPipelineStateToTask(
  run: PipelineRunState,
  given: ProcessingTask,
  newEvents: readonly PipelineEvent[],
  applied: { stamp?: number },
): ProcessingTask {
  const task = asRun(given, run);
  const state = { ...run, summary: summaryFor(task, run.summary) };
  const changes: Partial<ProcessingTask> = {
    folder: task.folder || state.folder || '',
    runId: state.runId ?? task.runId,
    submittedCount: state.summary?.submitted ?? task.submittedCount,
    advice: state.summary?.advice ?? task.advice,
    ...newEvents.reduce(appendPipelineLogLine, { logs: task.logs, logRepeat: task.logRepeat }),
  };
  if (!state.isRunning && isUnderWay(task)) {
    const stamp = runStampOf(state);
    const end =
      (stamp === undefined ? task.status === 'stopping' : stamp !== applied.stamp) && endOf(task, state);
    if (end) {
      applied.stamp = stamp ?? applied.stamp;
      Object.assign(changes, end);
    }
  }
  // It was over before the page could join it.
  if (!state.isRunning && isFinished(task))
    changes.runCounts = task.runCounts ?? runOutcomeToStatus(task.status, state.summary).runCounts;
  const names = Object.keys(changes) as (keyof ProcessingTask)[];
  return names.every((name) => changes[name] === task[name]) ? task : { ...task, ...changes };
}

/** Auto Submit may have been switched off while the task waited. */
function asRun(task: ProcessingTask, { dryRun }: PipelineRunState): ProcessingTask {
  if (dryRun === undefined || dryRun === task.pipelineOptions.dryRun) return task;
  return { ...task, pipelineOptions: { ...task.pipelineOptions, dryRun } };
}

/** Nothing when only the stream is over: then the server's row tells how the run ends. */
function endOf(task: ProcessingTask, state: PipelineRunState): Partial<ProcessingTask> | undefined {
  const { stage, summary, error, isStopped } = state;
  if (task.status === 'stopping' || isStopped)
    return { ...runOutcomeToStatus('stopped', summary), stoppingStartedAt: null };
  if (stage !== 'completed') return error && isStopped === false ? { status: 'error', error } : undefined;
  const outcome = runOutcomeToStatus('done', summary);
  if (!summary) return outcome;
  const held = summary.limited > 0 ? `, ${summary.limited} held by limit` : '';
  return {
    ...outcome,
    ...(!task.pipelineOptions.dryRun && {
      summary: `${summary.submitted}/${outcome.runCounts?.attempted} submitted${held}`,
    }),
    ...(outcome.status === 'error' && { error: error ?? allFailedText(state, summary) }),
  };
}

function allFailedText({ events }: PipelineRunState, { failed, advice }: PipelineSummary): string {
  const text = t('operate:status.allFailed', { count: failed });
  const reason = advice ? undefined : sharedReason(events, failed);
  return reason ? `${text}: ${reason}` : text;
}

/** Why all files of the last run have failed, if for one reason. Getty tries each in two ways: the last word counts. */
function sharedReason(events: readonly PipelineEvent[], failed: number): string | undefined {
  const start = events.findLastIndex(({ type }) => type === 'pipeline:started');
  const lastWords = new Map<string, { status: FileProgressStatus; error?: string }>();
  for (const event of events.slice(start + 1))
    if (event.type === 'pipeline:file-progress') lastWords.set(event.fileName, event);
  const failures = [...lastWords.values()].filter(({ status }) => status === 'error');
  const [reason, ...others] = new Set(failures.map(({ error }) => error));
  return failures.length === failed && others.length === 0 ? reason : undefined;
}

/** Why a submission never began that had waited for AI work. */
export function waitingEndText({ status, error, leftBehind }: ProcessingTask): string | undefined {
  if (status === 'stopped' && leftBehind?.stopped) return t('operate:leftBehind.stopped');
  if (status !== 'error' || error !== DEPENDENCY_FAILED) return undefined;
  const reason = leftBehind?.reason;
  return reason
    ? t('operate:leftBehind.failedBecause', { reason: readableAiError(reason) })
    : t('operate:leftBehind.failed');
}

/** A task that was found stopping on the server has no time of its own, and is left to the server. */
export function findStuckStoppingTasks(tasks: readonly ProcessingTask[], now: number): string[] {
  const isStuck = ({ status, stoppingStartedAt }: ProcessingTask) =>
    status === 'stopping' &&
    typeof stoppingStartedAt === 'number' &&
    now - stoppingStartedAt > STUCK_STOPPING_MS;
  return tasks.filter(isStuck).map(({ id }) => id);
}

type RunOutcomeKind = 'success' | 'partial' | 'failure' | 'none';

export function runOutcomeKind({ succeeded, failed }: { succeeded: number; failed: number }): RunOutcomeKind {
  if (failed > 0) return succeeded > 0 ? 'partial' : 'failure';
  return succeeded > 0 ? 'success' : 'none';
}
