import type { PipelineEvent } from '../../../common/jobs/pipeline';
import { fileNameOf } from '../../lib/files/paths';
import type { ProcessingTask } from './task';

const MAX_LOG_LINES = 200;

type TaskLog = Pick<ProcessingTask, 'logs' | 'logRepeat'>;
type FileEvent = Extract<PipelineEvent, { type: 'pipeline:file-progress' }>;

export function appendTaskLog(logs: readonly string[], text: string): string[] {
  return [...logs.slice(1 - MAX_LOG_LINES), `[${new Date().toTimeString().slice(0, 8)}] ${text}`];
}

export function formatElapsed(ms: number): string {
  if (ms < 1000) return `${Math.round(ms)}ms`;
  if (ms < 60_000) return `${(ms / 1000).toFixed(1)}s`;
  const seconds = Math.round(ms / 1000);
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

function tellsWhyNotSent(event: PipelineEvent): event is FileEvent {
  if (event.type !== 'pipeline:file-progress' || !event.fileName) return false;
  return event.status === 'error' || (event.status === 'skipped' && !event.sentBefore);
}

function pipelineEventLogLine(event: PipelineEvent): string | undefined {
  if ('message' in event && event.message) return event.message;
  // The error that ends a run stands on its card.
  if (event.type === 'pipeline:error' && event.stopped === undefined) return `✗ ${event.error}`;
  if (!tellsWhyNotSent(event)) return undefined;
  return `✗ ${fileNameOf(event.fileName)}${event.error ? ` — ${event.error}` : ''}`;
}

/** A refusal that hits a hundred files takes two lines, so that what led to it stays in the log. */
export function appendPipelineLogLine(log: TaskLog, event: PipelineEvent): TaskLog {
  const line = pipelineEventLogLine(event);
  if (line === undefined) return log;
  const reason = tellsWhyNotSent(event) ? event.error : undefined;
  const { logs: before, logRepeat: fold } = log;
  const more = fold && fold.reason === reason && before.at(-1) === fold.line ? fold.more + 1 : 0;
  const text = more === 0 ? line : `✗ ${more} more ${more === 1 ? 'file' : 'files'} — ${reason}`;
  const logs = appendTaskLog(more > 1 ? before.slice(0, -1) : before, text);
  return { logs, logRepeat: reason ? { reason, more, line: logs.at(-1) ?? '' } : undefined };
}
