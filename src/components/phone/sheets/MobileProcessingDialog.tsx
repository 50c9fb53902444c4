import { RefreshCw, Sparkles } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, byTrackedAgency } from '../../../../common/agencies/agencies';
import type { TaskType } from '../../../../common/jobs/jobs';
import { usePendingAgencies } from '../../../lib/client/jobs-store';
import { agencyDisplayName } from '../../../processing/tasks/agency/run-messages';
import { syncTasks } from '../../../processing/tasks/queue-sync';
import { removeTask, skipAiBatch, stopTask } from '../../../processing/tasks/stopping';
import { isFinished, isUnderWay } from '../../../processing/tasks/task';
import { type TaskView, viewOf } from '../../../processing/tasks/task-views';
import {
  usePipelineStates,
  useQueuedCount,
  useRunningCount,
  useTaskViews,
} from '../../../processing/tasks/use-tasks';
import { StopAllButton } from '../../common/GuardedButton';
import { SubmissionHistoryView } from '../../operate/history/SubmissionHistoryView';
import { operate, useOperate } from '../../operate/operate-state';
import { AgencyTaskPanel } from '../../operate/task/AgencyTaskPanel';
import { AiTaskPanel } from '../../operate/task/AiTaskPanel';
import { WithIcons } from '../../operate/WithIcons';
import { cn } from '../../ui/cn';
import { DialogBody } from '../../ui/dialog';
import { Spinner } from '../../ui/spinner';
import { closeOverlay } from '../phone-state';
import { isAtWork, taskStatusOf } from '../wheel/action-status';
import { Sheet, TouchIconButton } from './Sheet';

const TAB_LABELS: Record<TaskType, string> = { ai: 'AI', ...byTrackedAgency(({ phoneTab }) => phoneTab) };
const TASK_TYPES = Object.keys(TAB_LABELS) as TaskType[];
const MARK_COLORS = { adobe: 'bg-red-600', shutterstock: 'bg-orange-500', getty: 'bg-emerald-600' };

function close(): void {
  closeOverlay();
  operate.set({ tab: 'all' });
}

/** The next press is meant for the same work, so the dialog turns away no more. */
function stop(type: TaskType): void {
  operate.set({ tab: type });
  void stopTask(type);
}

/** The work of the AI and of each tracked agency. Until one is chosen it turns to what is under way. */
export function MobileProcessingDialog({
  onNavigateToFolder,
}: {
  onNavigateToFolder: (folder: string) => void;
}): ReactElement {
  const { t } = useTranslation('workspace');
  const tasks = useTaskViews();
  const pipelines = usePipelineStates();
  const [running, queued] = [useRunningCount(), useQueuedCount()];
  const chosen = useOperate('tab');
  const [followed, follow] = useState<TaskType>(() => TASK_TYPES.find((type) => viewOf(tasks, type)) ?? 'ai');
  const underWay = TASK_TYPES.find((type) => isAtWork(taskStatusOf(tasks, type)));
  // What has ended stays in view until something else is at work. Between two tasks the work is not over.
  const inView = viewOf(tasks, followed);
  const isOver = !inView || (isFinished(inView) && inView.queued.length === 0);
  if (isOver && underWay && underWay !== followed) follow(underWay);
  const tab = chosen === 'all' ? followed : chosen;
  const task = viewOf(tasks, tab);
  const waitsForAi = usePendingAgencies().includes(tab);
  const panel = {
    task,
    onStop: () => stop(tab),
    onRemoveQueued: removeTask,
    onNavigateToFolder(folder: string) {
      close();
      onNavigateToFolder(folder);
    },
  };
  return (
    <Sheet
      className="sheet-top"
      title={t('toolbar.processing')}
      onClose={close}
      actions={
        <>
          <div className="flex flex-col items-end text-xs text-muted-foreground">
            {running > 0 && (
              <span className="flex items-center gap-1.5">
                <span className="size-1.5 rounded-full bg-primary motion-safe:animate-pulse" />
                {t('mobile.running', { n: running })}
              </span>
            )}
            {queued > 0 && <span>{t('mobile.queued', { n: queued })}</span>}
          </div>
          <TouchIconButton
            icon={RefreshCw}
            label={t('mobile.refreshStatus')}
            onClick={() => void syncTasks()}
          />
        </>
      }
    >
      <div role="tablist" className="flex flex-none border-b">
        {TASK_TYPES.map((type) => (
          <button
            key={type}
            type="button"
            role="tab"
            aria-selected={type === tab}
            className="flex flex-auto flex-col items-center gap-0.5 border-b-2 border-transparent py-2 text-sm aria-selected:border-primary"
            onClick={() => operate.set({ tab: type })}
          >
            <span className="flex items-center gap-1.5">
              <Mark type={type} />
              {TAB_LABELS[type]}
            </span>
            <ProcessingTabBadge task={viewOf(tasks, type)} />
          </button>
        ))}
      </div>
      <DialogBody className="flex min-h-40 flex-col gap-2">
        {tab !== 'ai' && task?.status !== 'running' && (waitsForAi || Boolean(task?.queued.length)) && (
          <div className="flex items-center justify-end gap-2 text-sm">
            {waitsForAi && (
              <span className="flex-1 text-warning">
                <WithIcons text={t('operate:ai.autoSubmitHint')} />
              </span>
            )}
            <StopAllButton type={tab} onStop={stop} />
          </div>
        )}
        {tab === 'ai' ? (
          <AiTaskPanel {...panel} onSkipBatch={skipAiBatch} />
        ) : (
          <AgencyTaskPanel
            {...panel}
            stopsAll
            pipeline={pipelines[tab]}
            label={agencyDisplayName(tab)}
            icon={<Mark large type={tab} />}
            onDismiss={() => task && removeTask(task.id)}
          />
        )}
        {/* Only the history tells why a file has failed. */}
        {tab !== 'ai' && !waitsForAi && (!task || (isFinished(task) && task.queued.length === 0)) && (
          <SubmissionHistoryView agency={tab} onNavigateToFolder={panel.onNavigateToFolder} />
        )}
      </DialogBody>
    </Sheet>
  );
}

function Mark({ type, large }: { type: TaskType; large?: boolean }): ReactElement {
  if (type === 'ai') return <Sparkles aria-hidden size={16} className="text-violet-500" />;
  return (
    <span
      aria-hidden
      className={cn(
        'grid place-items-center rounded-sm font-bold text-white',
        MARK_COLORS[type],
        large ? 'size-8' : 'size-4 text-2xs',
      )}
    >
      {AGENCIES[type].letter}
    </span>
  );
}

function ProcessingTabBadge({ task }: { task?: TaskView }): ReactElement {
  const progress = task?.progress ?? task?.uploadProgress;
  return (
    <span className="flex h-4 items-center gap-1 text-xs text-muted-foreground tabular-nums">
      {task && isUnderWay(task) ? (
        <>
          <Spinner size={10} />
          {progress && `${progress.completed}/${progress.total}`}
        </>
      ) : (
        '—'
      )}
    </span>
  );
}
