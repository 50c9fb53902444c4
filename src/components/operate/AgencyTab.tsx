/*
 * Lays out the tab of one agency: the buttons that submit, schedule and check, then the panel of
 * its running and queued work, then the sub-tabs with approvals and history. What is shown depends
 * on the task handed in and on the jobs store, where the agency may be pending before it has a
 * task. The choice of sub-tab is kept in the operate state and not here, so it stays when another
 * agency is opened.
 */
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_COLORS } from '../../lib/agencies/agency-colors';
import { AGENCY_LABEL_KEYS } from '../../lib/agencies/agency-names';
import { usePendingAgencies } from '../../lib/client/jobs-store';
import { removeTask, skipTask } from '../../processing/tasks/stopping';
import { isUnderWay } from '../../processing/tasks/task';
import type { TaskView } from '../../processing/tasks/task-views';
import { usePipelineStates } from '../../processing/tasks/use-tasks';
import { StopAllButton } from '../common/GuardedButton';
import { ScheduleButton } from '../schedule/ScheduleButton';
import { cn } from '../ui/cn';
import { TabPanel, Tabs } from '../ui/tabs';
import type { Navigation } from '../workspace/state/navigation';
import { AutoSubmitControl } from './AutoSubmitControl';
import { ApprovalStatusPanel } from './approvals/ApprovalStatusPanel';
import { CheckApprovalButton } from './approvals/CheckApprovalButton';
import { SubmissionHistoryView } from './history/SubmissionHistoryView';
import { useRequestResubmit } from './operate-actions';
import { type OperateSubTab, operate, useOperate } from './operate-state';
import { AgencyTaskPanel } from './task/AgencyTaskPanel';
import { WithIcons } from './WithIcons';
import { useWeeklySubmitted } from './weekly-submitted';

interface AgencyTabProps {
  agency: TrackedAgency;
  /**
   * Absent when there is nothing to show for the agency. The task panel is rendered even then, and
   * dismissing does nothing.
   */
  task?: TaskView;
  navigation: Navigation;
}

export function AgencyTab({ agency, task, navigation }: AgencyTabProps): ReactElement {
  const { t } = useTranslation('operate');
  const weekly = useWeeklySubmitted(agency);
  const label = t(AGENCY_LABEL_KEYS[agency]);
  // True while the jobs store lists the agency as pending. This alone brings up the hint and the
  // stop button, even without a task.
  const waitsForAi = usePendingAgencies().includes(agency);
  // The pipeline hook is called among the panel's props. That holds only because the panel is
  // rendered unconditionally; under a condition the order of hooks would change between renders.
  // The key on the approval button gives each agency a fresh one, so that no local state passes
  // from one agency to the next.
  return (
    <>
      {weekly && <div className="text-xs text-muted-foreground">{t('weekly.submitted', { ...weekly })}</div>}
      <div className="flex flex-none flex-wrap gap-1.5">
        <AutoSubmitControl agency={agency} />
        <ScheduleButton agency={agency} />
        <CheckApprovalButton key={agency} agency={agency} className="basis-full" />
      </div>
      {waitsForAi && (
        <div className="text-xs text-warning motion-safe:animate-text-pulse">
          <WithIcons text={t('ai.autoSubmitHint')} />
        </div>
      )}
      {(waitsForAi || (task && (isUnderWay(task) || task.queued.length > 0))) && (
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
        onNavigateToFolder={navigation.openAndRevealFolder}
      />
      <AgencySubTabs agency={agency} navigation={navigation} />
    </>
  );
}

/**
 * Each value is also the end of a text key and the value of a panel below: 'approval' is labelled
 * by history.subtab.approval. A new entry needs both.
 */
const SUB_TABS: readonly OperateSubTab[] = ['approval', 'history'];

function AgencySubTabs({ agency, navigation }: Omit<AgencyTabProps, 'task'>): ReactElement {
  const { t } = useTranslation('submission');
  const chosen = useOperate('subTab');
  // The hook for resubmitting runs on every render, whichever sub-tab is chosen, because the
  // elements of both panels are created here each time. The approval panel is keyed by agency and
  // so starts anew with each one.
  return (
    <Tabs
      className="flex-none gap-2"
      label={t(AGENCY_LABEL_KEYS[agency])}
      tabs={SUB_TABS.map((value) => ({ value, label: t(`history.subtab.${value}`) }))}
      value={chosen}
      onValueChange={(subTab) => operate.set({ subTab })}
    >
      <TabPanel value="approval">
        <ApprovalStatusPanel key={agency} agency={agency} onNavigateToFile={navigation.openFolderAtFile} />
      </TabPanel>
      <TabPanel value="history">
        <SubmissionHistoryView
          agency={agency}
          onNavigateToFolder={navigation.openAndRevealFolder}
          onNavigateToFile={navigation.openFolderAtFile}
          onResubmit={useRequestResubmit(navigation.navigateToFolder)}
        />
      </TabPanel>
    </Tabs>
  );
}
