import { type ReactElement, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { fileNameOf, parentFolderOf } from '../../lib/files/paths';
import { useTaskViews } from '../../processing/tasks/use-tasks';
import { atFirstUse } from '../common/at-first-use';
import { OperateConfirmDialog } from '../operate/OperateConfirmDialog';
import { useRunEnds, useRunFailedToasts } from '../operate/operate-actions';
import { useOperate } from '../operate/operate-state';
import type { Library } from '../workspace/library/use-library';
import { guarded } from '../workspace/state/questions';
import { useSelectedFiles } from '../workspace/state/selection';
import { OPEN_SETTINGS_EVENT } from '../workspace/state/settings-request';
import { SHOW_WORK_EVENT } from '../workspace/state/work';
import { listedFilesOf } from './in-scope';
import { closeOverlay, showOverlay, usePhone } from './phone-state';
import { MobileFolderDataSheet, MobilePropertiesSheet } from './sheets/editing-sheets';
import { MobileFtpDestinationsSheet } from './sheets/MobileFtpDestinationsSheet';
import { MobileMovePicker } from './sheets/MobileMovePicker';
import { MobileProcessingDialog } from './sheets/MobileProcessingDialog';
import { MobileSettingsScreen } from './sheets/MobileSettingsScreen';
import { MobileToolsSheet } from './sheets/MobileToolsSheet';
import { FullPage } from './sheets/Sheet';
import { SwipeViewer } from './viewer/SwipeViewer';

const MsReportScreen = atFirstUse(async () => (await import('../report/MsReportScreen')).MsReportScreen);
const ScheduleTab = atFirstUse(async () => (await import('../schedule/tab/ScheduleTab')).ScheduleTab);

/** Whatever lies over the home screen or the folder. */
export function Overlays({ library }: { library: Library }): ReactElement {
  const { t } = useTranslation('workspace');
  const { folder, navigation } = library;
  const overlay = usePhone('overlay');
  const viewerIndex = usePhone('viewerIndex');
  const confirm = useOperate('confirm');
  // What is selected may be deleted elsewhere, or its drive go away.
  const hasLostFiles = useSelectedFiles().length === 0 && (overlay === 'tools' || overlay === 'move');
  useEffect(() => {
    if (hasLostFiles) closeOverlay();
  }, [hasLostFiles]);
  // These come unasked, and would take the place of an editor with edits that are not saved.
  useWindowEvent(
    OPEN_SETTINGS_EVENT,
    guarded(() => showOverlay('settings')),
  );
  useWindowEvent(
    SHOW_WORK_EVENT,
    guarded(() => showOverlay('processing')),
  );

  const revealFile = (path: string) => {
    closeOverlay();
    navigation.openFolderAtFile(parentFolderOf(path), fileNameOf(path));
  };
  return (
    <>
      {overlay === 'settings' && <MobileSettingsScreen />}
      {overlay === 'processing' && (
        <MobileProcessingDialog onNavigateToFolder={navigation.navigateToFolder} />
      )}
      {overlay === 'tools' && <MobileToolsSheet fileActions={library.fileActions} />}
      {overlay === 'move' && <MobileMovePicker workspaces={library.workspaces} />}
      {overlay === 'hints' && folder.path && <MobileFolderDataSheet key={folder.path} folder={folder.path} />}
      {overlay === 'properties' && <MobilePropertiesSheet folderError={folder.error} />}
      {overlay === 'ftp' && <MobileFtpDestinationsSheet listed={listedFilesOf(folder)} />}
      {overlay === 'report' && (
        <FullPage title={t('panel.msReport')} onBack={closeOverlay}>
          <div className="min-h-0 flex-1 overflow-y-auto">
            <MsReportScreen />
          </div>
        </FullPage>
      )}
      {overlay === 'schedule' && (
        <FullPage title={t('tabs.schedule')} onBack={closeOverlay}>
          <ScheduleTab onRevealFile={revealFile} />
        </FullPage>
      )}
      {viewerIndex !== null && <SwipeViewer initialIndex={viewerIndex} />}
      {confirm && <OperateConfirmDialog {...confirm} className="sheet" />}
      <RunNews />
    </>
  );
}

/** For itself, because it renders with every step of a run. */
function RunNews(): null {
  const tasks = useTaskViews();
  useRunFailedToasts(tasks);
  useRunEnds(tasks);
  return null;
}

function useWindowEvent(name: string, listener: () => void): void {
  useEffect(() => {
    window.addEventListener(name, listener);
    return () => window.removeEventListener(name, listener);
  }, [name, listener]);
}
