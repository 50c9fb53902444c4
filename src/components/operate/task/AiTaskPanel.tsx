import { Bot } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { isUnderWay } from '../../../processing/tasks/task';
import type { TaskView } from '../../../processing/tasks/task-views';
import { AiResultCard } from '../../ai/AiResultCard';
import { GuardedButton } from '../../common/GuardedButton';
import { RunLogView } from '../../common/RunLogView';
import { EmptyState, Progress } from '../../ui/display';
import { percentOf } from '../status-texts';
import { TaskBox, TaskFolderLink, TaskQueue, TaskStatusBadge } from './task-parts';

interface AiTaskPanelProps {
  task?: TaskView;
  /** Brings the first row, with the status. A host that has its own leaves it out. */
  onStop?: () => void;
  onSkipBatch?: () => void;
  onRemoveQueued?: (id: string) => void;
  onNavigateToFolder?: (folder: string) => void;
}

export function AiTaskPanel({
  task,
  onStop,
  onSkipBatch,
  onRemoveQueued,
  onNavigateToFolder,
}: AiTaskPanelProps): ReactElement {
  const { t } = useTranslation('operate');
  if (!task)
    return (
      <EmptyState
        className="h-auto"
        icon={<Bot />}
        title={t('ai.noTask')}
        description={t('ai.startFromPanel')}
      />
    );
  const { status, folder, summary, error, runCounts, described } = task;
  const outcome = described
    ? t('ai.filesProcessed', { completed: described.succeeded, total: described.attempted })
    : summary;
  return (
    <>
      {onStop && (
        <div className="flex items-center justify-between">
          <TaskStatusBadge status={status} runCounts={runCounts} />
          {status === 'running' && (
            <GuardedButton size="sm" onClick={onStop}>
              {t(task.batchProgress ? 'agency.stopAll' : 'agency.stop')}
            </GuardedButton>
          )}
        </div>
      )}
      <TaskBox status={status} runCounts={runCounts}>
        <div className="flex items-center justify-end gap-2">
          {folder && (
            <TaskFolderLink
              folder={folder}
              extraFolders={task.extraFolders}
              onNavigate={onNavigateToFolder}
            />
          )}
          {status === 'running' && onSkipBatch && (
            <GuardedButton size="sm" title={t('agency.skipBatch')} onClick={onSkipBatch}>
              {t('agency.skip')}
            </GuardedButton>
          )}
        </div>
        {isUnderWay(task) && <BatchProgress task={task} />}
        {status === 'done' && outcome && (
          <div className={runCounts ? 'text-warning' : 'text-success'}>{outcome}</div>
        )}
        {status === 'stopped' && (
          <div className="text-muted-foreground">{summary ?? t('agency.stoppedByUser')}</div>
        )}
        {status === 'error' && error && <div className="text-destructive wrap-anywhere">{error}</div>}
      </TaskBox>
      {task.latestResult && <AiResultCard result={task.latestResult} fileName={task.latestFileName} />}
      <RunLogView lines={task.logs} />
      <TaskQueue queued={task.queued} onRemove={onRemoveQueued} onNavigate={onNavigateToFolder} />
    </>
  );
}

function BatchProgress({
  task: { status, progress, batchProgress, currentFile },
}: {
  task: TaskView;
}): ReactElement | null {
  const { t } = useTranslation('operate');
  const shown = batchProgress ?? progress;
  if (!shown) return null;
  return (
    <>
      <div className="flex items-center gap-2 text-xs whitespace-nowrap tabular-nums">
        <Progress value={percentOf(shown) / 100} label={t('all.aiOperations')} />
        {shown.completed} / {shown.total}
        {batchProgress && (
          <span className="text-muted-foreground">
            {t('agency.batch')} {batchProgress.batchIndex}/{batchProgress.batchCount}
          </span>
        )}
      </div>
      {currentFile && (
        <div className="truncate text-xs">
          <span className="text-muted-foreground">
            {t(status === 'stopping' ? 'agency.stoppingProgress' : 'agency.processing')}
          </span>{' '}
          {currentFile}
        </div>
      )}
    </>
  );
}

export function AiTaskEtaLine({ task }: { task: TaskView }): ReactElement {
  const { t } = useTranslation('operate');
  const { completed = 0, total = 0 } = task.batchProgress ?? task.progress ?? {};
  const left = total - completed;
  const waiting = task.queued.reduce((sum, { imageCount = 0 }) => sum + imageCount, 0);
  const estimate = (key: string, count: number) => (
    <span>
      {t(key)}{' '}
      <span className="text-warning">{task.avgTimeMs ? formatEtaShort(count * task.avgTimeMs) : '—'}</span> (
      {t('status.fileCount', { count })})
    </span>
  );
  return (
    <div className="flex flex-wrap gap-x-3 text-xs text-muted-foreground tabular-nums">
      {waiting > 0 && estimate('ai.total', left + waiting)}
      {estimate(waiting > 0 ? 'ai.batch' : 'ai.eta', left)}
    </div>
  );
}

function formatEtaShort(milliseconds: number): string {
  const seconds = Math.round(milliseconds / 1000);
  if (seconds < 60) return `~${seconds}s`;
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.ceil((seconds % 3600) / 60)];
  return hours > 0 ? `~${hours}h ${minutes}m` : `~${minutes}m`;
}
