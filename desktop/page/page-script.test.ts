import { createContext, runInContext } from 'node:vm';
import { expect, it, vi } from 'vitest';
import type { DesktopApi } from '../../common/desktop-bridge';
import { leavesPage } from './menu-links';
import { pageScript, type ShellMessage } from './page-script';

const ORIGIN = 'https://localhost:5123';

/** A page as far as the script needs one. */
function openPage(origin = ORIGIN) {
  const send = vi.fn<(text: string) => void>();
  const location = { origin, href: `${origin}/` };
  const page: Record<string, unknown> = createContext({
    location,
    send,
    queueMicrotask,
    addEventListener: () => {},
  });
  const config = {
    origin: ORIGIN,
    sendName: 'send',
    receiveName: 'receive',
    platform: 'linux',
    arch: 'x64',
    requests: { desktopAPI: ['openPath'], cvoSecure: ['ddnsClaim'] },
    subscriptions: { onCloseRequested: 'close-requested' },
  };
  runInContext(`globalThis.top = globalThis; ${pageScript(config, leavesPage)}`, page);
  const receive = page.receive as (message: ShellMessage) => void;
  return { send, receive, api: page.desktopAPI as DesktopApi };
}

it('gives a foreign page nothing', () => {
  expect(openPage('https://example.com').api).toBeUndefined();
});

it('matches answers to their questions', async () => {
  const { api, send, receive } = openPage();
  const answers = [api.openPath('/a'), api.openPath('/b')];
  expect(send.mock.calls.map(([text]) => JSON.parse(text))).toEqual([
    { id: 1, member: 'openPath', args: ['/a'] },
    { id: 2, member: 'openPath', args: ['/b'] },
  ]);
  receive({ id: 2, error: 'no such file' });
  receive({ id: 1, value: '' });
  await expect(answers[1]).rejects.toThrow('no such file');
  expect(await answers[0]).toBe('');
});

it('tells news to every listener, and to a late one what nobody has heard', async () => {
  const { api, receive } = openPage();
  const heard = vi.fn();
  receive({ message: 'close-requested' });
  const leave = api.onCloseRequested(heard);
  await Promise.resolve();
  expect(heard).toHaveBeenCalledTimes(1);

  api.onCloseRequested(heard);
  receive({ message: 'close-requested' });
  expect(heard).toHaveBeenCalledTimes(3);
  leave();
  receive({ message: 'close-requested' });
  expect(heard).toHaveBeenCalledTimes(4);
});
