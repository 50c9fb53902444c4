import { type ReactNode, useEffect, useState } from 'react';
import { desktopApi } from '../../../lib/shell/desktop';
import { atFirstUse } from '../../common/at-first-use';

const AboutDialog = atFirstUse(async () => (await import('./AboutDialog')).AboutDialog);

/** Opens About and quits the program when the brand menu or the system's menu bar asks for it. */
export function AboutHost(): ReactNode {
  const [open, setOpen] = useState(false);

  useEffect(() => {
    const openAbout = () => setOpen(true);
    const quit = () => desktopApi().quit?.();
    window.addEventListener('cvo:open-about', openAbout);
    window.addEventListener('cvo:quit-app', quit);
    const unsubscribe = desktopApi().onOpenAbout?.(openAbout);
    return () => {
      window.removeEventListener('cvo:open-about', openAbout);
      window.removeEventListener('cvo:quit-app', quit);
      unsubscribe?.();
    };
  }, []);

  return open && <AboutDialog onClose={() => setOpen(false)} />;
}
