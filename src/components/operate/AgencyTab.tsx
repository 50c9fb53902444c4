import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_COLORS } from '../../lib/agencies/agency-colors';
import { usePendingAgencies } from '../../lib/client/jobs-store';
import { removeTask, skipTask } from '../../processing/tasks/stopping';
import { isUnderWay } from '../../processing/tasks/task';
import { AGENCY_LABEL_KEYS, type TaskView } from '../../processing/tasks/task-views';
import { usePipelineStates } from '../../processing/tasks/use-tasks';
import { cn } from '../ui/cn';
import { StopAllButton } from './GuardedButton';
import { AgencyTaskPanel } from './task/AgencyTaskPanel';
import { useWeeklySubmitted } from './weekly-submitted';

export interface AgencyTabProps {
  agency: TrackedAgency;
  task?: TaskView;
  onNavigateToFolder: (folder: string) => void;
}

export function AgencyTab({ agency, task, onNavigateToFolder }: AgencyTabProps): ReactElement {
  const { t } = useTranslation('operate');
  const weekly = useWeeklySubmitted(agency);
  const label = t(AGENCY_LABEL_KEYS[agency]);
  return (
    <>
      {weekly && <div className="text-xs text-muted-foreground">{t('weekly.submitted', { ...weekly })}</div>}
      {usePendingAgencies().includes(agency) && (
        <div className="text-xs text-warning motion-safe:animate-pulse">{t('ai.autoSubmitHint')}</div>
      )}
      {task && isUnderWay(task) && (
        <div className="flex justify-end">
          <StopAllButton type={agency} />
        </div>
      )}
      <AgencyTaskPanel
        compact
        task={task}
        pipeline={usePipelineStates()[agency]}
        label={label}
        icon={
          <span
            className={cn(
              'mb-1 grid size-7 place-items-center rounded-md font-bold text-white',
              AGENCY_COLORS[agency].dot,
            )}
          >
            {label.charAt(0)}
          </span>
        }
        onStop={() => skipTask(agency)}
        onDismiss={() => task && removeTask(task.id)}
        onRemoveQueued={removeTask}
        onNavigateToFolder={onNavigateToFolder}
      />
    </>
  );
}
