import { type ReactElement, useState } from 'react';
import { DesktopLayout } from '../shell/DesktopLayout';
import type { LeftTabId, RightPanelTabId } from '../shell/panel-tabs';
import { Toolbar } from '../shell/TitleBar';
import { EmptyState } from '../ui/display';

/** The main screen. It fills the frame; what stands in each region is still to come. */
export function WorkspaceScreen(): ReactElement {
  const [leftTab, setLeftTab] = useState<LeftTabId>('workspaces');
  const [rightTab, setRightTab] = useState<RightPanelTabId>('metadata');

  return (
    <DesktopLayout
      titleBar={<Toolbar onSearchNavigate={() => {}} />}
      leftTab={leftTab}
      onLeftTabChange={setLeftTab}
      left={null}
      centre={<EmptyState title="Add a folder to get started" />}
      preview={null}
      rightTab={rightTab}
      onRightTabChange={setRightTab}
      right={null}
    />
  );
}
