import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { usePendingAgencies } from '../../lib/client/jobs-store';
import { isFinished } from '../../processing/tasks/task';
import { type TaskView, viewOf } from '../../processing/tasks/task-views';
import { usePipelineStates } from '../../processing/tasks/use-tasks';
import { GenerateMetadataButton } from '../ai/AiButtons';
import { Deliveries } from '../deliveries/Deliveries';
import { Separator } from '../ui/display';
import { GuardedButton } from './GuardedButton';
import { handleStopAll } from './operate-actions';
import { openAgencyHistory } from './operate-state';
import { TaskCard } from './TaskCard';

export interface OperateTaskListProps {
  tasks: readonly TaskView[];
  /** Those that are switched on. */
  agencies: readonly TrackedAgency[];
}

/** The overview: a card for every kind of work. */
export function OperateTaskList({ tasks, agencies }: OperateTaskListProps): ReactElement {
  const { t } = useTranslation('operate');
  const pendingAgencies = usePendingAgencies();
  const heldByLimit = usePipelineStates().shutterstock.summary?.limited;
  return (
    <>
      <TaskCard type="ai" task={viewOf(tasks, 'ai')} actions={<GenerateMetadataButton compact />} />
      {agencies.length > 0 && <Separator />}
      {agencies.map((agency) => (
        <TaskCard
          key={agency}
          type={agency}
          task={viewOf(tasks, agency)}
          pendingAutoSubmit={pendingAgencies.includes(agency)}
          heldByLimit={agency === 'shutterstock' ? heldByLimit : undefined}
          onOpenHistory={() => openAgencyHistory(agency)}
        />
      ))}
      {tasks.some((task) => !isFinished(task) || task.queued.length > 0) && (
        <GuardedButton className="flex-none border-destructive/60 text-destructive" onClick={handleStopAll}>
          {t('auto.stopAllProcesses')}
        </GuardedButton>
      )}
      <Deliveries />
    </>
  );
}
