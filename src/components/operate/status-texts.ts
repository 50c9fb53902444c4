import { type StepProgress, TASK_TYPES } from '../../../common/jobs/jobs';
import { AGENCY_COLORS } from '../../lib/agencies/agency-colors';
import { type Translate, translateErrorCode } from '../../lib/text/i18n';
import { isUnderWay, isWaiting, type RunCounts } from '../../processing/tasks/task';
import { runOutcomeKind } from '../../processing/tasks/task-status';
import { previousRunClosingNotice, type TaskView } from '../../processing/tasks/task-views';

/* What the tabs and the cards say of a task, in a few signs. */

export const TONE_CLASSES = {
  muted: 'text-muted-foreground',
  blue: 'text-link',
  amber: 'text-warning',
  red: 'text-destructive',
  emerald: 'text-success',
};

type StatusTone = keyof typeof TONE_CLASSES;

interface TabSummary {
  /** "partial" stands for the mark of a run that partly failed. */
  value: string;
  tone: StatusTone;
  /** In percent; 0 is no bar. */
  bar: number;
  barClass?: string;
  sub: string;
  running?: boolean;
}

interface StatusLine {
  text: string;
  long?: string;
  tone: StatusTone;
  wraps?: boolean;
}

const ONLY_UPLOADED = 'submission:failureReason.not-submitted';
const OUTCOME_TONES = { failure: 'red', partial: 'amber', success: 'emerald', none: 'muted' } as const;
const OUTCOME_MARKS = {
  failure: { value: '✕', bar: 0 },
  partial: { value: 'partial', bar: 100, barClass: 'bg-primary' },
  success: { value: '✓', bar: 100, barClass: 'bg-success' },
  none: { value: '—', bar: 0 },
};

export const percentOf = ({ completed, total }: StepProgress) =>
  total > 0 ? Math.round((completed / total) * 100) : 0;

export const minutesLeft = ({ completed, total }: StepProgress, avgTimeMs: number) =>
  `~${Math.ceil(((total - completed) * avgTimeMs) / 60_000)}m`;

/** A press whose work has to wait must not look answered by the end of the last AI request. */
const hasAiWaiting = ({ type, queued }: TaskView) => type === 'ai' && queued.length > 0;

const progressOf = (view: TaskView) => view.overallProgress ?? view.progress ?? view.uploadProgress;

export function allTabSummary(views: readonly TaskView[], t: Translate): TabSummary {
  const running = views.filter(isUnderWay).length;
  const done = views.filter(({ status }) => status === 'done').length;
  const parts = [
    running > 0 && t('operate:status.runCount', { count: running }),
    done > 0 && t('operate:status.doneCount', { count: done }),
  ];
  return {
    value: `${running + done}/${TASK_TYPES.length}`,
    tone: running > 0 ? 'amber' : done > 0 ? 'emerald' : 'muted',
    bar: (running / TASK_TYPES.length) * 100,
    barClass: 'bg-primary',
    sub: parts.filter(Boolean).join(' · ') || t('common:status.idle'),
  };
}

export function statusTabSummary(view: TaskView | undefined, t: Translate): TabSummary {
  if (!view) return { value: '—', tone: 'muted', bar: 0, sub: t('common:status.ready') };
  const { status, runCounts, avgTimeMs } = view;
  if (isUnderWay(view)) {
    const progress = view.overallProgress ?? view.batchProgress ?? progressOf(view);
    const running = { tone: 'blue', running: true, sub: t('common:status.running') } as const;
    if (!progress?.total) return { ...running, value: '…', bar: 0 };
    return {
      ...running,
      value: `${progress.completed}/${progress.total}`,
      bar: percentOf(progress),
      barClass: AGENCY_COLORS[view.type].dot,
      ...(avgTimeMs && { sub: minutesLeft(progress, avgTimeMs) }),
    };
  }
  if (isWaiting(view) || hasAiWaiting(view)) {
    const total = isWaiting(view) && (view.progress ?? view.uploadProgress)?.total;
    return { value: String(total || '…'), tone: 'amber', bar: 0, sub: t('common:status.queued') };
  }
  if (status === 'stopped') return { value: '■', tone: 'muted', bar: 0, sub: t('common:status.stopped') };
  const counts = runCounts && t('operate:status.outcomeCompact', { ...runCounts });
  if (status === 'error') return { value: '✕', tone: 'red', bar: 0, sub: counts ?? t('common:status.error') };
  const kind = runCounts ? runOutcomeKind(runCounts) : 'success';
  const count = progressOf(view)?.completed;
  const sub = counts ?? (count ? t('operate:status.fileCount', { count }) : t('common:status.done'));
  const summary = { ...OUTCOME_MARKS[kind], tone: OUTCOME_TONES[kind], sub };
  if (view.dryRuns !== 'all' || kind !== 'success') return summary;
  return { ...summary, tone: 'amber', barClass: 'bg-primary', sub: t('operate:stat.uploaded') };
}

export function taskStatusLine(view: TaskView | undefined, t: Translate): StatusLine {
  if (!view) return { text: t('common:status.ready'), tone: 'muted' };
  const { type, status, runCounts, error } = view;
  const progress = progressOf(view);
  if (isUnderWay(view)) {
    return {
      text: progress ? t('operate:status.processing', { ...progress }) : t('operate:ai.running'),
      tone: 'blue',
    };
  }
  const waiting = { text: t('operate:ai.queuedWaiting'), tone: 'amber' } as const;
  if (hasAiWaiting(view)) return waiting;
  const breakdown = runCounts && runBreakdownLine(runCounts, view.dryRuns, t);
  if (status === 'error') {
    const message = translateErrorCode(error, t) || t('common:status.error');
    const line = { text: t('operate:error.taskError', { message }), tone: 'red', wraps: true } as const;
    if (!breakdown || !error) return line;
    return { ...line, text: `${line.text} · ${breakdown.text}`, long: `${line.text} · ${breakdown.long}` };
  }
  const notice = previousRunClosingNotice(view, t);
  if (notice) return { text: notice, tone: 'amber', wraps: true };
  if (isWaiting(view)) return waiting;
  // The history counts as failed what a stopped run has not sent.
  if (status === 'stopped' && !runCounts?.succeeded) {
    return { text: t('common:status.stopped'), tone: 'muted' };
  }
  if (breakdown) return breakdown;
  if (view.dryRuns === 'all') return { text: t(ONLY_UPLOADED), tone: 'amber', wraps: true };
  const text =
    type === 'ai' ? t('operate:ai.processed', { count: progress?.completed ?? 0 }) : t('common:status.done');
  return { text, tone: 'emerald' };
}

/** A run leaves these files out without a row in the history, which tells the reason of all others. */
export function withoutTextsLine({ runCounts }: Pick<TaskView, 'runCounts'>, t: Translate): string | null {
  const count = runCounts?.incomplete;
  return count ? `${t('workspace:list.metadataIncomplete')}: ${count}` : null;
}

function runBreakdownLine(counts: RunCounts, dryRuns: TaskView['dryRuns'], t: Translate): StatusLine {
  const form = counts.deferred > 0 ? 'Deferred' : '';
  const text = t(`operate:status.runBreakdown${form}`, { ...counts });
  const long = t(`operate:status.runBreakdownLong${form}`, { ...counts });
  if (dryRuns !== 'all' || counts.succeeded === 0) {
    return { text, long, tone: OUTCOME_TONES[runOutcomeKind(counts)] };
  }
  // Who has forgotten that Auto Submit is off would take the count for files in review.
  const parts = counts.failed + counts.deferred > 0 ? [t(ONLY_UPLOADED), text] : [t(ONLY_UPLOADED)];
  return { text: parts.join(' · '), long, tone: 'amber', wraps: true };
}
