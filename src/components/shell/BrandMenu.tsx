import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi, isMac } from '../../lib/shell/desktop';
import { canCheckForUpdates } from '../../lib/shell/update-feed';
import { DropdownMenu, MenuItem, MenuSeparator } from '../ui/menu';
import { useDeveloperMode } from './developer-mode';

/** The product's name at the left of the title bar, and the menu of the whole application under it. */
export function BrandMenu(): ReactElement {
  const { t } = useTranslation();
  const { registerClick } = useDeveloperMode();
  // A build without an update feed would only ever answer that the check failed.
  const hasUpdates = canCheckForUpdates() || !desktopApi().isDesktopApp;

  const face = (
    <>
      <img src="/icons/icon-192.png" alt="CVO" width={24} height={24} draggable={false} />
      <span className="text-sm font-bold">{t('common:app.name')}</span>
    </>
  );

  // macOS has a menu bar of its own, which offers the same.
  if (isMac() && desktopApi().windowControls)
    return <div className="flex items-center gap-2 px-2">{face}</div>;

  return (
    <DropdownMenu
      trigger={
        <button
          type="button"
          className="app-no-drag btn btn-ghost gap-2 px-2"
          // With Cmd the menu would open under the pointer and swallow the click, which it does not with Ctrl.
          onPointerDown={(event) => event.metaKey && event.preventDefault()}
          onClick={registerClick}
        >
          {face}
        </button>
      }
    >
      <MenuItem onSelect={send('cvo:open-settings')}>{t('workspace:toolbar.settings')}</MenuItem>
      {hasUpdates && (
        <MenuItem onSelect={send('cvo:check-for-update')}>
          {t('common:update.menuItemCheckForUpdate')}
        </MenuItem>
      )}
      <MenuItem onSelect={send('cvo:open-about')}>{t('common:brandMenu.about')}</MenuItem>
      {desktopApi().quit && (
        <>
          <MenuSeparator />
          <MenuItem onSelect={send('cvo:quit-app')}>{t('common:brandMenu.exit')}</MenuItem>
        </>
      )}
    </DropdownMenu>
  );
}

/** The screens that answer listen for these events; the menu knows none of them. */
function send(event: string): () => void {
  return () => void window.dispatchEvent(new CustomEvent(event));
}
