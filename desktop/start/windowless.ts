import { hostname } from 'node:os';
import { addressOf, type OwnServer } from '../machine/own-server';

/** What the terminal says in place of a window that this computer cannot show. */
export function describeWindowless(server: OwnServer): string {
  const { port, certificate } = server;
  const { USER } = process.env;
  const login = USER ? `${USER}@${hostname()}` : hostname();
  const lines = [
    'Corvalo is running. Open it in a browser on this computer:',
    `\n    ${addressOf(server)}\n`,
    ...(certificate
      ? ["The browser will warn of the certificate. It is Corvalo's own: go on to the page."]
      : []),
    'To open the same address on another computer, run this there first:',
    // By number: the server does not listen on IPv6.
    `\n    ssh -L ${port}:127.0.0.1:${port} ${login}\n`,
    'Keep a page of it open: without one, nothing that waits or is scheduled begins.',
    'For a window of its own, Corvalo needs a screen, and Chrome, Chromium or Edge. ' +
      'To end it, press Ctrl+C here or close this terminal.',
  ];
  return `\n${lines.join('\n')}`;
}
