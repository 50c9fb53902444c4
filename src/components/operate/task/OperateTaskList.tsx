import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { usePendingAgencies } from '../../../lib/client/jobs-store';
import { isFinished } from '../../../processing/tasks/task';
import { type TaskView, viewOf } from '../../../processing/tasks/task-views';
import { GenerateMetadataButton } from '../../ai/AiButtons';
import { GuardedButton } from '../../common/GuardedButton';
import { Deliveries } from '../../deliveries/Deliveries';
import { useAgencyOffer } from '../../submit/submit-source';
import { Separator } from '../../ui/display';
import { handleStopAll } from '../operate-actions';
import { openAgencyHistory, useOperate } from '../operate-state';
import { AgencyCardActions, AsgSubmitButton } from './AgencyCardActions';
import { TaskCard } from './TaskCard';

interface OperateTaskListProps {
  tasks: readonly TaskView[];
  /** Those that are switched on. */
  agencies: readonly TrackedAgency[];
}

const ASG_MIN_ENABLED_AGENCIES = 2;

/** The overview: a card for every kind of work. */
export function OperateTaskList({ tasks, agencies }: OperateTaskListProps): ReactElement {
  const { t } = useTranslation('operate');
  return (
    <>
      <TaskCard type="ai" task={viewOf(tasks, 'ai')} actions={<GenerateMetadataButton compact />} />
      {agencies.length > 0 && <Separator />}
      {agencies.map((agency) => (
        <AgencyCard key={agency} agency={agency} task={viewOf(tasks, agency)} />
      ))}
      {agencies.length >= ASG_MIN_ENABLED_AGENCIES && <AsgSubmitButton />}
      {tasks.some((task) => !isFinished(task) || task.queued.length > 0) ? (
        <GuardedButton className="flex-none border-destructive/60 text-destructive" onClick={handleStopAll}>
          {t('auto.stopAllProcesses')}
        </GuardedButton>
      ) : (
        // Between two photos of Auto its room is kept, too.
        tasks.length > 0 && <div className="btn invisible flex-none" />
      )}
      <Deliveries />
    </>
  );
}

function AgencyCard({ agency, task }: { agency: TrackedAgency; task?: TaskView }): ReactElement {
  const offer = useAgencyOffer(agency);
  const heldByLimit = useOperate('ssLimitedCount');
  return (
    <TaskCard
      type={agency}
      task={task}
      blocked={offer.isBlocked}
      pendingAutoSubmit={usePendingAgencies().includes(agency)}
      heldByLimit={agency === 'shutterstock' ? heldByLimit : undefined}
      actions={<AgencyCardActions agency={agency} offer={offer} />}
      onOpenHistory={() => openAgencyHistory(agency)}
    />
  );
}
