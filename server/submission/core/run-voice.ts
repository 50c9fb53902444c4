import type {
  FileProgressStatus,
  PipelineEvent,
  PipelineNews,
  PipelineStage,
  PipelineSummary,
  Translatable,
} from '../../../common/jobs/pipeline';

/** A run's only way to tell what it does. It never writes to a client itself. */
export type Emit = (event: PipelineEvent) => void;

export function emitNews(emit: Emit, news: PipelineNews): void {
  emit({ ...news, timestamp: Date.now() });
}

export function emitStage(emit: Emit, stage: PipelineStage, message: string, text?: Translatable): void {
  emitNews(emit, { type: 'pipeline:stage-changed', stage, message, ...text });
}

export function emitBrowser(emit: Emit, message: string, browserStep?: string, text?: Translatable): void {
  emitNews(emit, { type: 'pipeline:browser-status', message, ...(browserStep && { browserStep }), ...text });
}

export function emitError(emit: Emit, stage: PipelineStage, error: string, text?: Translatable): void {
  emitNews(emit, { type: 'pipeline:error', error, stage, ...text });
}

export function emitFile(
  emit: Emit,
  fileName: string,
  status: FileProgressStatus,
  details?: { error?: string; attempt?: number; sentBefore?: boolean },
): void {
  emitNews(emit, { type: 'pipeline:file-progress', fileName, status, ...details });
}

export function emitUploadCounts(
  emit: Emit,
  counts: { total: number; succeeded: number; failed: number },
): void {
  emitNews(emit, {
    type: 'pipeline:upload-progress',
    completed: counts.succeeded + counts.failed,
    ...counts,
  });
}

/** The normal end of a tracked run, also of one that found nothing to do. */
export function emitCompleted(emit: Emit, message: string, summary: PipelineSummary): void {
  emitStage(emit, 'completed', message);
  emitNews(emit, { type: 'pipeline:completed', summary: { ...summary } });
}

/** Called completed, a run that another page has stopped would look failed. */
export function emitEnd(emit: Emit, message: string, summary: PipelineSummary, signal: AbortSignal): void {
  if (signal.aborted) emitNews(emit, { type: 'pipeline:stopped', summary: { ...summary } });
  else emitCompleted(emit, message, summary);
}

export function emptySummary(): PipelineSummary {
  return { totalFiles: 0, uploaded: 0, submitted: 0, limited: 0, failed: 0, skipped: 0 };
}

/** "1 file", "0 files" */
export function countOf(count: number, noun = 'file'): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}

const MAX_LISTED_NAMES = 5;

/** "a.jpg, b.jpg and 3 more" */
export function listNames(names: readonly string[]): string {
  const shown = names.slice(0, MAX_LISTED_NAMES).join(', ');
  const more = names.length - MAX_LISTED_NAMES;
  return more > 0 ? `${shown} and ${more} more` : shown;
}
