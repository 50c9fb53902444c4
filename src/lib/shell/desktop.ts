import type { DesktopApi } from '../../../common/desktop-bridge';

/** The desktop shell's services. Empty in a remote browser, so every member may be missing. */
export function desktopApi(): Partial<DesktopApi> {
  return (window as Window & { desktopAPI?: Partial<DesktopApi> }).desktopAPI ?? {};
}

export const isMac = () => desktopApi().platform === 'darwin';
