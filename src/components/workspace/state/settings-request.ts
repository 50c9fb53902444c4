import { useEffect } from 'react';
import { desktopApi } from '../../../lib/shell/desktop';

/** Anything on the page opens the settings with this event; its detail may name a section. */
export const OPEN_SETTINGS_EVENT = 'cvo:open-settings';

/** The desktop's own menu has an entry for the settings too. */
export function useDesktopSettingsBridge(): void {
  useEffect(
    () =>
      desktopApi().onOpenSettings?.((section) => {
        const detail = section === undefined ? undefined : { section };
        window.dispatchEvent(new CustomEvent(OPEN_SETTINGS_EVENT, { detail }));
      }),
    [],
  );
}
