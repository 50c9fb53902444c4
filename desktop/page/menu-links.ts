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

function startDetached(program: string, args: string[]): void {
  // A browser that this starts stays open after us.
  const child = spawnGui(program, args, { stdio: 'ignore', detached: process.platform !== 'win32' });
  child.on('error', () => {});
  child.unref();
}
