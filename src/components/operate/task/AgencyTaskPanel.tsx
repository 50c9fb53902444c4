import { Square } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { StepProgress } from '../../../../common/jobs/jobs';
import { translateErrorCode } from '../../../lib/text/i18n';
import type { PipelineRunState } from '../../../processing/tasks/agency/pipeline-state';
import { isFinished, isUnderWay } from '../../../processing/tasks/task';
import { runOutcomeKind } from '../../../processing/tasks/task-status';
import { previousRunClosingNotice, type TaskView } from '../../../processing/tasks/task-views';
import { RunLogView } from '../../common/RunLogView';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { EmptyState, Notice, Progress } from '../../ui/display';
import { Spinner } from '../../ui/spinner';
import { withoutTextsLine } from '../status-texts';
import { PipelineStageStrip } from './PipelineStageStrip';
import { TaskBox, TaskFolderLink, TaskQueue, TaskStatusBadge } from './task-parts';

interface AgencyTaskPanelProps {
  task?: TaskView;
  pipeline: PipelineRunState;
  label: string;
  icon: ReactNode;
  /** Of the running task only; the next one follows. */
  onStop?: () => void;
  /** `onStop` drops what waits too, and the button says so. */
  stopsAll?: boolean;
  onDismiss?: () => void;
  onRemoveQueued?: (id: string) => void;
  onNavigateToFolder?: (folder: string) => void;
  /** One line of progress in place of the stages. */
  compact?: boolean;
}

type OfRun = { task: TaskView; pipeline: PipelineRunState };

/** The task of one tracked agency: how far its run has come or how it ended, and what waits behind it. */
export function AgencyTaskPanel(props: AgencyTaskPanelProps): ReactElement {
  const { task, pipeline, label, icon, onStop, onDismiss, onRemoveQueued, onNavigateToFolder, compact } =
    props;
  const { t } = useTranslation('operate');
  if (!task) {
    return (
      <EmptyState
        className="h-auto! py-3!"
        icon={icon}
        title={t('agency.noTask', { agency: label })}
        description={t('agency.startFromPanel')}
      />
    );
  }
  const { status, folder, summary, error, runCounts } = task;
  const withoutTexts = withoutTextsLine(task, t);
  const stopKey = task.queued.length > 0 ? 'agency.stopAll' : 'agency.stop';
  return (
    <>
      <div className="flex min-h-6 items-center justify-between">
        <TaskStatusBadge status={status} runCounts={runCounts} />
        {status === 'running' && onStop && (
          <Button size="sm" title={props.stopsAll ? undefined : t('agency.skipTask')} onClick={onStop}>
            {t(props.stopsAll ? stopKey : 'agency.skip')}
          </Button>
        )}
        {isFinished(task) && onDismiss && (
          <Button size="sm" variant="ghost" title={t('common:button.delete')} onClick={onDismiss}>
            {t('common:button.delete')}
          </Button>
        )}
      </div>
      <TaskBox status={status} runCounts={runCounts}>
        {folder && (
          <TaskFolderLink folder={folder} extraFolders={task.extraFolders} onNavigate={onNavigateToFolder} />
        )}
        {compact ? (
          <CompactProgress task={task} pipeline={pipeline} />
        ) : (
          <FullProgress task={task} pipeline={pipeline} />
        )}
        {status === 'done' && <RunStats task={task} pipeline={pipeline} />}
        {status === 'done' && task.dryRuns === 'all' && (
          <Notice tone="warning">{t('autoSubmitOffNotice.afterwards', { agency: label })}</Notice>
        )}
        {status === 'done' && summary && !pipeline.summary && <div className="text-success">{summary}</div>}
        {status === 'stopped' && (
          <div className="text-muted-foreground">{summary ?? t('agency.stoppedByUser')}</div>
        )}
        {status === 'error' && error && (
          <Notice tone="danger" className="wrap-anywhere select-text">
            {translateErrorCode(error, t)}
          </Notice>
        )}
        {task.leftBehind.length > 0 && (
          <Notice tone="warning" className="wrap-anywhere select-text">
            {t('leftBehind.some', { count: task.leftBehind.length, names: task.leftBehind.join(', ') })}
          </Notice>
        )}
        {withoutTexts && <Notice tone="warning">{withoutTexts}</Notice>}
        {task.advice && (
          <Notice tone="warning" className="wrap-anywhere select-text">
            {task.advice}
          </Notice>
        )}
      </TaskBox>
      <RunLogView lines={task.logs} />
      <TaskQueue
        queued={task.queued}
        notice={previousRunClosingNotice(task, t)}
        onRemove={onRemoveQueued}
        onNavigate={onNavigateToFolder}
      />
    </>
  );
}

function CompactProgress({ task, pipeline: { uploadProgress, stageMessage } }: OfRun): ReactElement | null {
  const isDone = task.status === 'done';
  const { attempted, succeeded } = task.runCounts ?? {};
  // A green bar of some uploads would contradict the counts below it, which are those of all runs.
  if (isDone ? uploadProgress?.total !== attempted || attempted !== succeeded : !isUnderWay(task))
    return null;
  if (uploadProgress?.total)
    return <UploadBar text={stageMessage} progress={uploadProgress} isDone={isDone} />;
  // Before the first upload a run may be waiting for the user, to sign in for one.
  return isDone || !stageMessage ? null : <div className="text-xs">{stageMessage}</div>;
}

function FullProgress({ task, pipeline }: OfRun): ReactElement {
  const { t } = useTranslation('operate');
  const { stage, isRunning, browserStep, agency, stageMessage, uploadProgress } = pipeline;
  const isDone = task.status === 'done';
  const allFailed = task.runCounts && runOutcomeKind(task.runCounts) === 'failure';
  return (
    <>
      {isUnderWay(task) && (
        <PipelineStageStrip stage={stage} isRunning={isRunning} browserStep={browserStep} agency={agency} />
      )}
      {isDone && !allFailed && (
        <PipelineStageStrip stage="completed" isRunning={false} agency={task.agency} />
      )}
      {isUnderWay(task) && stageMessage && (
        <div className="flex items-center gap-2 rounded-md bg-muted px-2 py-1.5">
          {task.status === 'running' ? (
            <Spinner />
          ) : (
            <Square size={10} aria-hidden className="flex-none fill-current" />
          )}
          {stageMessage}
        </div>
      )}
      {uploadProgress?.total ? (
        <UploadBar text={t('agency.uploadProgress')} progress={uploadProgress} isDone={isDone} />
      ) : null}
    </>
  );
}

function UploadBar({
  text,
  progress,
  isDone,
}: {
  text: string;
  progress: StepProgress;
  isDone: boolean;
}): ReactElement {
  const { t } = useTranslation('operate');
  const { completed, total } = progress;
  return (
    <div className="flex flex-col gap-1">
      <div className="flex justify-between gap-2 text-xs">
        <span className="min-w-0 wrap-anywhere">{text}</span>
        <span className="flex-none tabular-nums">{`${completed}/${total}`}</span>
      </div>
      <Progress
        value={completed / total}
        label={t('agency.uploadProgress')}
        className={cn(isDone && '*:bg-success')}
      />
    </div>
  );
}

/** As the history has them; else as the run told them. */
function RunStats({
  task: { runCounts: counts, dryRuns },
  pipeline: { summary },
}: OfRun): ReactElement | null {
  const { t } = useTranslation('operate');
  const stats = counts
    ? {
        attempted: counts.attempted,
        [dryRuns ? 'uploaded' : 'submitted']: counts.succeeded,
        failed: counts.failed,
        deferred: counts.deferred,
      }
    : summary && {
        uploaded: summary.uploaded,
        ...(dryRuns !== 'all' && { submitted: summary.submitted }),
        failed: summary.failed,
        deferred: summary.limited,
        skipped: summary.skipped,
      };
  if (!stats) return null;
  return (
    <div className="flex gap-1.5">
      {Object.entries(stats).map(([name, count]) => (
        <div key={name} className="min-w-0 flex-1 rounded-md bg-muted py-1.5 text-center">
          <div
            className={cn(
              'text-base font-semibold tabular-nums',
              name === 'failed' && Boolean(count) && 'text-destructive',
            )}
          >
            {count}
          </div>
          <div className="truncate text-2xs text-muted-foreground">{t(`stat.${name}`)}</div>
        </div>
      ))}
    </div>
  );
}
