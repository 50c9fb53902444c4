import type { CDPSession } from 'puppeteer-core';
import type { PageMessage, ShellMessage } from './page-script';

export const SEND_NAME = 'cvoSendToShell';
export const RECEIVE_NAME = 'cvoReceiveFromShell';

export interface PageChannel {
  /** A page that is just being replaced does not get it. */
  send(message: ShellMessage): void;
}

interface PageChannelOptions {
  session: CDPSession;
  mainFrame: string;
  origin: string;
  script: string;
  onMessage(message: PageMessage): void;
}

/**
 * The wire between the shell and the page's script. Frames and foreign pages may find its end in their window as
 * well; what they send is dropped.
 */
export async function openPageChannel(options: PageChannelOptions): Promise<PageChannel> {
  const { session, mainFrame, origin, script, onMessage } = options;
  let ownContext: number | undefined;

  session.on('Runtime.executionContextCreated', ({ context }) => {
    const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean };
    if (frameId === mainFrame && isDefault) ownContext = context.origin === origin ? context.id : undefined;
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    if (executionContextId === ownContext) ownContext = undefined;
  });
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === SEND_NAME && executionContextId === ownContext)
      onMessage(JSON.parse(payload) as PageMessage);
  });
  // The browser carries them out in this order.
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: SEND_NAME }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
  ]);

  return {
    send: (message) => {
      if (ownContext === undefined) return;
      const expression = `${RECEIVE_NAME}(${JSON.stringify(message)})`;
      session.send('Runtime.evaluate', { expression, contextId: ownContext }).catch(() => {});
    },
  };
}
