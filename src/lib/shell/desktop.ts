import type { DesktopApi, SecureApi } from '../../../common/desktop-bridge';

/** The desktop shell's services. Empty in a remote browser, so every member may be missing. */
export function desktopApi(): Partial<DesktopApi> {
  return (window as Window & { desktopAPI?: Partial<DesktopApi> }).desktopAPI ?? {};
}

/** What the shell does with the account, in whose name it speaks. Empty in a remote browser, too. */
export function secureApi(): Partial<SecureApi> {
  return (window as Window & { cvoSecure?: Partial<SecureApi> }).cvoSecure ?? {};
}

export const isMac = () => desktopApi().platform === 'darwin';
