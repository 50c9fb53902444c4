/*
 * Holds two routers for dynamic DNS. The handshake router answers a nonce with a value computed
 * from it and the stored token. The other one shows, saves and forgets the local claim that this
 * token belongs to, and can start a heartbeat at once. Without a saved token the handshake ends in
 * 404.
 */
import Router from '@koa/router';
import { apiError } from '../../lib/http/api-error';
import { createRateLimit } from '../../lib/http/rate-limit';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import {
  computeExpected,
  DDNS_SETTINGS,
  forgetDdnsClaim,
  NONCE_REGEX,
  readDdnsStatus,
  saveDdnsClaim,
  triggerHeartbeatNow,
} from '../../services/remote/ddns';
import { ddnsServiceUrl } from '../../services/remote/ddns-service';
import { getSetting } from '../../services/storage/settings';

const HANDSHAKE_PATH = '/ddns-handshake/:nonce';
const HANDSHAKE_RATE_LIMIT = 10;
const HANDSHAKE_RATE_WINDOW_MS = 60_000;
/**
 * Counted per address: ten handshakes within 60 seconds.
 */
const handshakes = createRateLimit(HANDSHAKE_RATE_LIMIT, HANDSHAKE_RATE_WINDOW_MS);

/**
 * Open to everybody: the dynamic-DNS service checks here whether the address it knows leads to this computer.
 * So it answers cheaply and writes no log.
 */
export const ddnsHandshakeRoutes = new Router();

ddnsHandshakeRoutes.get(HANDSHAKE_PATH, (ctx) => {
  const nonce = ctx.params.nonce as string;
  if (!NONCE_REGEX.test(nonce)) return apiError(ctx, 400, 'invalid_nonce');
  const address = ctx.ip || 'unknown';
  if (handshakes.isReached(address)) return apiError(ctx, 429, 'rate_limited');
  // Counted before the token is looked up, so requests to a computer without a claim use up the
  // limit too. A malformed nonce has been turned away earlier and does not count.
  handshakes.count(address);
  const token = getSetting(DDNS_SETTINGS.token);
  if (!token) return apiError(ctx, 404, 'not_configured');
  ctx.type = 'text/plain';
  ctx.body = computeExpected(token, nonce);
});

/** The local record of the claimed name. Claiming and releasing are the desktop shell's, which has the account. */
export const ddnsRoutes = new Router();

ddnsRoutes.get('/api/ddns/status', (ctx) => {
  ctx.body = readDdnsStatus();
});

ddnsRoutes.post('/api/ddns/save-local', (ctx) => {
  const body = bodyOf(ctx);
  const [subdomain, token] = [textOf(body.subdomain), textOf(body.token)];
  if (!subdomain || !token) {
    return apiError(ctx, 400, 'ddns.incompleteClaim', 'A claim needs a subdomain and its token');
  }
  // Only the subdomain and the token are required; sub and email are stored as textOf reads them.
  saveDdnsClaim({ subdomain, token, sub: textOf(body.sub), email: textOf(body.email) });
  ctx.body = { ok: true };
});

ddnsRoutes.post('/api/ddns/forget-local', (ctx) => {
  forgetDdnsClaim();
  ctx.body = { ok: true };
});

ddnsRoutes.post('/api/ddns/heartbeat-now', async (ctx) => {
  // A service that is not set up is reported in the body as ok: false, not as an HTTP error.
  if (!ddnsServiceUrl()) ctx.body = { ok: false, error: 'not_configured' };
  else ctx.body = { ok: (await triggerHeartbeatNow()).ok };
});
