import { Tabs } from 'radix-ui';
import { memo, type ReactElement, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { enabledAgencyIds } from '../../lib/agencies/agency-switches';
import { useAgencyEnabled } from '../../lib/settings/settings';
import { viewOf } from '../../processing/tasks/task-views';
import { useTaskViews } from '../../processing/tasks/use-tasks';
import { Button } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import type { Navigation } from '../workspace/state/navigation';
import { AgencyTab } from './AgencyTab';
import { AiTab } from './AiTab';
import { OperateStatusTabs } from './OperateStatusTabs';
import { OperateTaskList } from './OperateTaskList';
import { useRunFailedToasts } from './operate-actions';
import { type OperateTab, operate, useOperate } from './operate-state';

/** Where the user follows and steers all work. It stays mounted behind the other tabs, and goes on telling. */
export const OperatePanel = memo(function OperatePanel({
  navigation,
}: {
  navigation: Navigation;
}): ReactElement {
  const tasks = useTaskViews();
  useRunFailedToasts(tasks);
  const agencies = enabledAgencyIds(useAgencyEnabled());
  const tabs: OperateTab[] = ['all', 'ai', ...agencies];
  const chosen = useOperate('tab');
  const tab = tabs.includes(chosen) ? chosen : 'all';
  useEffect(() => {
    if (tab !== chosen) operate.set({ tab });
  }, [tab, chosen]);

  const onNavigateToFolder = navigation.openAndRevealFolder;
  return (
    <Tabs.Root
      className="flex h-full flex-col"
      value={tab}
      onValueChange={(next) => operate.set({ tab: next as OperateTab })}
    >
      <OperateStatusTabs tabs={tabs} tasks={tasks} />
      <Tabs.Content key={tab} value={tab} className="flex min-h-0 flex-1 flex-col gap-2 overflow-auto p-2">
        {tab === 'all' && <OperateTaskList tasks={tasks} agencies={agencies} />}
        {tab === 'ai' && <AiTab task={viewOf(tasks, tab)} onNavigateToFolder={onNavigateToFolder} />}
        {tab !== 'all' && tab !== 'ai' && (
          <AgencyTab agency={tab} task={viewOf(tasks, tab)} onNavigateToFolder={onNavigateToFolder} />
        )}
      </Tabs.Content>
      <OperateConfirmDialog />
    </Tabs.Root>
  );
});

function OperateConfirmDialog(): ReactElement | null {
  const { t } = useTranslation('operate');
  const confirm = useOperate('confirm');
  if (!confirm) return null;
  const { title, acknowledgeBody, onConfirm } = confirm;
  const close = () => operate.set({ confirm: null });
  const agree = () => {
    close();
    onConfirm?.();
  };
  return (
    <Dialog open onClose={close} title={title} description={acknowledgeBody} closeButton={false} alert>
      <DialogBody className="empty:py-2">{null}</DialogBody>
      <DialogFooter>
        {!acknowledgeBody && <Button onClick={close}>{t('common:button.cancel')}</Button>}
        <Button variant="primary" onClick={agree}>
          {t(acknowledgeBody ? 'resubmitNoList.dismiss' : 'common:button.submit')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
