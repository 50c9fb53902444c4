import { findChrome } from '../../server/lib/chrome';
import { spawnGui } from '../../server/lib/process-gateway';

/**
 * True for an address that the window must not go to: it stays on the local page. This function is also sent
 * into the page, so it stands alone.
 */
export function leavesPage(target: string, current: string): boolean {
  if (!URL.canParse(target)) return false;
  const { origin, protocol } = new URL(target);
  const currentOrigin = URL.canParse(current) ? new URL(current).origin : '';
  return origin !== currentOrigin && (protocol === 'http:' || protocol === 'https:');
}

/** Hands an address that the page wants to show elsewhere to the user's own browser or mail program. */
export function openExternal(url: string, start: typeof startDetached = startDetached): void {
  if (!/^(https?:\/\/|mailto:)/i.test(url) || !URL.canParse(url)) return;
  // As the parser writes it, no address can pass for an option or a second word.
  const address = new URL(url).href;
  if (process.platform === 'win32') start('rundll32', ['url.dll,FileProtocolHandler', address]);
  else start(process.platform === 'darwin' ? 'open' : 'xdg-open', [address]);
}

/**
 * For a tab that came up in the window's browser. A Mac takes that one for the user's own Chrome and hands it links:
 * given back to the system, they would come here again without end. So the same browser is started once more, on the
 * user's own profile; one that is open there gets the address.
 */
export function openTabElsewhere(url: string, start: typeof startDetached = startDetached): void {
  const browser = process.platform === 'darwin' && /^https?:/i.test(url) && URL.canParse(url) && findChrome();
  if (!browser) {
    openExternal(url, start);
    return;
  }
  const address = new URL(url).href;
  // Started by its program, it would get neither camera nor microphone.
  const app = /^.+?\.app(?=\/)/.exec(browser)?.[0];
  if (app) start('open', ['-n', '-a', app, '--args', address]);
  else start(browser, [address]);
}

function startDetached(program: string, args: string[]): void {
  // A browser that this starts stays open after us.
  const child = spawnGui(program, args, { stdio: 'ignore', detached: process.platform !== 'win32' });
  child.on('error', () => {});
  child.unref();
}
