import { useQuery } from '@tanstack/react-query';
import { CalendarClock, ChartColumn } from 'lucide-react';
import { type ReactElement, useEffect, useLayoutEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { registerPendingSettingFlush } from '../../lib/client/pending-writes';
import { settingsQuery } from '../../lib/settings/settings';
import { flushPendingEdits } from '../../processing/edits/pending-edits';
import { WorkHost } from '../operate/WorkHost';
import { rememberSettingsAtStart } from '../settings/restart-required';
import { InterruptedPickBanner } from '../workspace/files/import/InterruptedPickBanner';
import { useLibrary } from '../workspace/library/use-library';
import { useDesktopSettingsBridge } from '../workspace/state/settings-request';
import { FolderScreen } from './folder/FolderScreen';
import { HomeScreen } from './folder/HomeScreen';
import { listedFilesOf } from './in-scope';
import { MobileHeader } from './MobileHeader';
import { Overlays } from './Overlays';
import { enterPhoneLayout, showOverlay } from './phone-state';
import { MobileActionButton } from './wheel/MobileActionButton';
import { MobileToolRow } from './wheel/MobileToolRow';
import './phone.css';

/** The root of the touch layout. */
export function MobileRoot(): ReactElement | null {
  // Nothing is drawn or asked for the folder that the other layout had open.
  const [hasEntered, setEntered] = useState(false);
  useLayoutEffect(() => {
    setEntered(true);
    return enterPhoneLayout();
  }, []);
  return hasEntered ? <MobileShell /> : null;
}

function MobileShell(): ReactElement {
  const { t } = useTranslation('workspace');
  const library = useLibrary({ isTouchLayout: true });
  const { path } = library.folder;
  useDesktopSettingsBridge();
  useEffect(() => registerPendingSettingFlush(flushPendingEdits), []);
  const { data, dataUpdatedAt } = useQuery(settingsQuery);
  useEffect(() => {
    if (data && dataUpdatedAt > 0) rememberSettingsAtStart(data);
  }, [data, dataUpdatedAt]);

  return (
    <div className="flex h-dvh flex-col pt-[env(safe-area-inset-top)]">
      <InterruptedPickBanner textKey="mobile.pickerRecovery" />
      <MobileHeader folder={library.folder} />
      {path === null ? (
        <HomeScreen library={library} />
      ) : (
        <FolderScreen key={path} path={path} library={library} />
      )}
      <footer className="flex-none border-t bg-toolbar pb-[env(safe-area-inset-bottom)]">
        {library.newFolderScan}
        <div className="mx-auto flex max-w-180 gap-1.5 p-2">
          {path === null ? (
            <>
              <MobileActionButton
                icon={ChartColumn}
                label={t('panel.msReport')}
                onClick={() => showOverlay('report')}
              />
              <MobileActionButton
                icon={CalendarClock}
                label={t('tabs.schedule')}
                onClick={() => showOverlay('schedule')}
              />
            </>
          ) : (
            <MobileToolRow listed={listedFilesOf(library.folder)} />
          )}
        </div>
      </footer>
      <Overlays library={library} />
      {library.dialogs}
      <WorkHost />
    </div>
  );
}
