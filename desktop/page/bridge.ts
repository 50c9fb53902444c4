import type { CloseDecision, DesktopApi, SecureApi } from '../../common/desktop-bridge';
import { errorText } from '../../server/lib/error-text';
import { leavesPage } from './menu-links';
import { RECEIVE_NAME, SEND_NAME } from './page-channel';
import { type PageMessage, pageScript, type ShellMessage } from './page-script';

/** What the shell does for the page, by the member that asks for it. One that is left out is not on the bridge. */
export interface BridgeHandlers {
  desktopAPI: Partial<Pick<DesktopApi, RequestMember>>;
  cvoSecure: Partial<SecureApi>;
}

type RequestMember =
  | 'pickFolder'
  | 'showItemInFolder'
  | 'openPath'
  | 'debugLogPreview'
  | 'debugLogSave'
  | 'renderRelease'
  | 'openAdobeSftpPanel'
  | 'fetchUpdateJson'
  | 'quit'
  | 'sendCloseDecision'
  | 'restart';

/** The members through which the page hears from the shell. */
const SUBSCRIPTIONS = {
  onOpenSettings: 'open-settings',
  onCheckForUpdate: 'check-for-update',
  onOpenAbout: 'open-about',
  onCloseRequested: 'close-requested',
} satisfies Partial<Record<keyof DesktopApi, string>>;

export const CLOSE_REQUESTED: ShellMessage = { message: SUBSCRIPTIONS.onCloseRequested };

/** The script that puts `desktopAPI` and `cvoSecure` into the page of this origin. */
export function bridgeScript(origin: string, handlers: BridgeHandlers): string {
  return pageScript(
    {
      origin,
      sendName: SEND_NAME,
      receiveName: RECEIVE_NAME,
      platform: process.platform,
      arch: process.arch,
      requests: { desktopAPI: offered(handlers.desktopAPI), cvoSecure: offered(handlers.cvoSecure) },
      subscriptions: SUBSCRIPTIONS,
    },
    leavesPage,
  );
}

/** Has the page's question answered, and sends the answer back. */
export async function answerPage(
  message: PageMessage,
  handlers: BridgeHandlers,
  send: (answer: ShellMessage) => void,
): Promise<void> {
  if (!('id' in message)) return;
  const { id, member, args } = message;
  try {
    const known: Record<string, unknown> = { ...handlers.desktopAPI, ...handlers.cvoSecure };
    const handler = Object.hasOwn(known, member) ? known[member] : undefined;
    if (typeof handler !== 'function') throw new Error(`The desktop program offers no ${member}`);
    send({ id, value: await handler(...args) });
  } catch (error) {
    send({ id, error: errorText(error) });
  }
}

export function isCloseDecision(value: unknown): value is CloseDecision {
  return value === 'quit' || value === 'cancel' || value === 'defer';
}

function offered(handlers: object): string[] {
  return Object.entries(handlers).flatMap(([member, handler]) => (handler ? [member] : []));
}
