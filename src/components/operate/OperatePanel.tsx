import { Tabs } from 'radix-ui';
import { memo, type ReactElement, useEffect } from 'react';
import { enabledAgencyIds } from '../../lib/agencies/agency-switches';
import { useAgencyEnabled } from '../../lib/settings/settings';
import { viewOf } from '../../processing/tasks/task-views';
import { useTaskViews } from '../../processing/tasks/use-tasks';
import type { Navigation } from '../workspace/state/navigation';
import { AgencyTab } from './AgencyTab';
import { AiTab } from './AiTab';
import { OperateConfirmDialog } from './OperateConfirmDialog';
import { OperateStatusTabs } from './OperateStatusTabs';
import { useRunEnds, useRunFailedToasts } from './operate-actions';
import { type OperateTab, operate, useOperate } from './operate-state';
import { OperateTaskList } from './task/OperateTaskList';

/** Where the user follows and steers all work. It stays mounted behind the other tabs, and goes on telling. */
export const OperatePanel = memo(function OperatePanel({
  navigation,
}: {
  navigation: Navigation;
}): ReactElement {
  const tasks = useTaskViews();
  useRunFailedToasts(tasks);
  useRunEnds(tasks);
  const confirm = useOperate('confirm');
  const agencies = enabledAgencyIds(useAgencyEnabled());
  const tabs: OperateTab[] = ['all', 'ai', ...agencies];
  const chosen = useOperate('tab');
  const tab = tabs.includes(chosen) ? chosen : 'all';
  useEffect(() => {
    if (tab !== chosen) operate.set({ tab });
  }, [tab, chosen]);

  const onNavigateToFolder = navigation.openAndRevealFolder;
  return (
    <Tabs.Root className="flex h-full flex-col" value={tab}>
      <OperateStatusTabs tabs={tabs} tasks={tasks} />
      <Tabs.Content key={tab} value={tab} className="flex min-h-0 flex-1 flex-col gap-2 overflow-auto p-2">
        {tab === 'all' && <OperateTaskList tasks={tasks} agencies={agencies} />}
        {tab === 'ai' && <AiTab task={viewOf(tasks, tab)} onNavigateToFolder={onNavigateToFolder} />}
        {tab !== 'all' && tab !== 'ai' && (
          <AgencyTab agency={tab} task={viewOf(tasks, tab)} navigation={navigation} />
        )}
      </Tabs.Content>
      {confirm && <OperateConfirmDialog {...confirm} />}
    </Tabs.Root>
  );
});
