import { Activity } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi, isMac } from '../../lib/shell/desktop';
import { Badge } from '../ui/display';
import { BrandMenu } from './BrandMenu';
import { GlobalSearchBox, type GlobalSearchBoxProps } from './GlobalSearchBox';
import { useIsFullScreen, WindowControls } from './WindowControls';

interface ToolbarProps {
  runningTaskCount?: number;
  /** Shows the running tasks. Without it there is no button for them. */
  onOpenProcessing?: () => void;
  onSearchNavigate: GlobalSearchBoxProps['onNavigate'];
  onRedirectToAdvancedSearch?: GlobalSearchBoxProps['onRedirectToAdvancedSearch'];
}

/** The page's own title bar. The window is dragged by it, except where something takes clicks. */
export function Toolbar({
  runningTaskCount = 0,
  onOpenProcessing,
  onSearchNavigate,
  onRedirectToAdvancedSearch,
}: ToolbarProps): ReactElement {
  const { t } = useTranslation('workspace');
  const roomForWindowButtons = useRoomForWindowButtons();
  return (
    <header
      className={`app-drag flex h-10 flex-none items-center border-b bg-toolbar ${roomForWindowButtons ? 'pl-20' : 'pl-2'}`}
    >
      {/* Both sides take the same room, so that the search stands in the middle of the window. */}
      <div className="flex flex-1">
        <BrandMenu />
      </div>
      <GlobalSearchBox
        onNavigate={onSearchNavigate}
        onRedirectToAdvancedSearch={onRedirectToAdvancedSearch}
      />
      <div className="flex flex-1 items-center justify-end self-stretch">
        {onOpenProcessing && (
          <button type="button" className="app-no-drag btn btn-ghost mx-2" onClick={onOpenProcessing}>
            <Activity aria-hidden />
            {t('toolbar.processing')}
            {runningTaskCount > 0 && <Badge tone="accent">{runningTaskCount}</Badge>}
          </button>
        )}
        <WindowControls />
      </div>
    </header>
  );
}

/** macOS lays its window buttons over the bar, and hides them in full screen. */
export function useRoomForWindowButtons(): boolean {
  const fullScreen = useIsFullScreen();
  return isMac() && Boolean(desktopApi().windowControls) && !fullScreen;
}
