import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import type { Context, Middleware, Next } from 'koa';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { isLoopback } from '../../lib/http/loopback';
import { bodyOf } from '../../lib/http/request-body';
import { getSetting } from '../../services/storage/settings';
import { LOGIN_PAGE, LOGIN_PAGE_AFTER_WRONG_PASSWORD } from './login-page';

const COOKIE = 'cvo_token';

/** Whether callers from other devices have to prove a password. */
export function isRemoteGateActive(): boolean {
  return requiredPassword() !== '';
}

/**
 * Lets everybody pass who sits at this computer or has proved the password; others get the login page, or a
 * 401 when they are no browser. The settings are read at each request, so a change counts at once.
 */
export function createRemoteAuthMiddleware(): Middleware {
  const sessions = createSessions();

  const openSession = (ctx: Context, address: string) => {
    ctx.append('Set-Cookie', `${COOKIE}=${sessions.open()}; Path=/; HttpOnly; SameSite=Lax`);
    ctx.redirect(address);
  };

  return async (ctx, next) => {
    const password = requiredPassword();
    if (password === '' || isLoopback(ctx)) return pass(ctx, next);

    const digest = sha256(password);
    const proves = (given: unknown) =>
      (typeof given === 'string' || Buffer.isBuffer(given)) && timingSafeEqual(sha256(given), digest);
    sessions.keepOnlyFor(digest);
    if (authorizations(ctx).some(proves) || sessions.has(readCookie(ctx.get('Cookie'), COOKIE))) {
      return pass(ctx, next);
    }

    const submitted = bodyOf(ctx).token;
    if (proves(submitted)) return openSession(ctx, '/');
    if (proves(new URLSearchParams(ctx.querystring).get('token'))) {
      return openSession(ctx, addressWithoutToken(ctx));
    }
    refuse(ctx, submitted !== undefined);
  };
}

/** Empty when no password is asked for. */
function requiredPassword(): string {
  const read = (key: 'remoteAuthEnabled' | 'remotePassword') => getSetting(key) ?? SETTINGS_DEFAULTS[key];
  return read('remoteAuthEnabled') === '1' ? read('remotePassword') : '';
}

async function pass(ctx: Context, next: Next): Promise<void> {
  // The login form of a second tab, sent after the first one has logged in. No route takes it.
  if (ctx.method === 'POST' && ctx.path === '/') ctx.redirect('/');
  else await next();
}

function refuse(ctx: Context, isWrongPassword: boolean): void {
  ctx.status = 401;
  ctx.set('Cache-Control', 'no-store');
  if (ctx.get('Accept').includes('text/html')) {
    ctx.type = 'html';
    ctx.body = isWrongPassword ? LOGIN_PAGE_AFTER_WRONG_PASSWORD : LOGIN_PAGE;
  } else {
    ctx.body = { error: 'Unauthorized — provide token via Authorization header or ?token= query' };
  }
}

/** What the header may mean: it arrives as Latin-1, while most callers write a password in UTF-8. */
function authorizations(ctx: Context): (string | Buffer)[] {
  const given = ctx.get('Authorization').replace(/^bearer\s+/i, '');
  return [given, Buffer.from(given, 'latin1')];
}

function readCookie(header: string, wanted: string): string | undefined {
  let found: string | undefined;
  for (const piece of header.split(';')) {
    const equals = piece.indexOf('=');
    if (equals > 0 && piece.slice(0, equals).trim() === wanted) found = piece.slice(equals + 1).trim();
  }
  return found;
}

/** The address that was asked for, without the password in it. */
function addressWithoutToken(ctx: Context): string {
  const others = ctx.querystring.split('&').filter((part) => !new URLSearchParams(part).has('token'));
  // Two slashes at the start would lead to another host.
  const path = ctx.path.replace(/^[/\\]+/, '/');
  return others.length > 0 ? `${path}?${others.join('&')}` : path;
}

/** The browsers that have logged in, until the password changes or the program ends. */
function createSessions() {
  let passwordDigest: Buffer = Buffer.alloc(0);
  let tokens: Buffer[] = [];
  return {
    keepOnlyFor(digest: Buffer): void {
      if (digest.equals(passwordDigest)) return;
      passwordDigest = digest;
      tokens = [];
    },
    open(): string {
      const token = randomBytes(32).toString('hex');
      tokens.push(Buffer.from(token));
      return token;
    },
    has(cookie = ''): boolean {
      const given = Buffer.from(cookie);
      return tokens.some((token) => token.length === given.length && timingSafeEqual(token, given));
    },
  };
}

function sha256(value: string | Buffer): Buffer {
  return createHash('sha256').update(value).digest();
}
