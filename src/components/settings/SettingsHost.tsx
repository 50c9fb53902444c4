import { type ReactElement, useEffect, useState } from 'react';
import { OPEN_SETTINGS_EVENT } from '../workspace/state/settings-request';
import { SettingsDialog } from './SettingsDialog';

/** Opens the settings whenever something on the page asks for them. */
export function SettingsHost(): ReactElement {
  const [open, setOpen] = useState(false);
  useEffect(() => {
    const show = () => setOpen(true);
    window.addEventListener(OPEN_SETTINGS_EVENT, show);
    return () => window.removeEventListener(OPEN_SETTINGS_EVENT, show);
  }, []);
  return <SettingsDialog open={open} onOpenChange={setOpen} />;
}
