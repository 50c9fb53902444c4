import Router from '@koa/router';
import type { Context } from 'koa';
import { isRecord } from '../../../common/json';
import { isLogDomain, type LogDomain, type LogLevel } from '../../../common/log-domains';
import { bodyOf } from '../../lib/http/request-body';
import { getLogger as getProcessLogger } from '../../lib/logger/registry';
import type { LogContext, Logger, LogSource } from '../../lib/logger/types';

const VALID_LEVELS: readonly LogLevel[] = ['debug', 'info', 'warn', 'error'];
const MAX_ENTRIES_PER_REQUEST = 100;
const MAX_MESSAGE_BYTES = 8 * 1024;
const MAX_CONTEXT_BYTES = 4 * 1024;
/** The logger owns these members of an entry; a client must not plant copies that look like them. */
const RESERVED_CONTEXT_KEYS = ['source', 'level', 'domain', 'ts', 'op'];
const ISO_8601_INSTANT = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d{1,6})?(?:Z|[+-]\d{2}:\d{2})$/;

type GetLogger = (domain: LogDomain, source: LogSource) => Logger;

export const clientLogRoutes = createClientLogRouter(getProcessLogger);

/** Takes the page's log entries into the day files of the server. */
export function createClientLogRouter(getLogger: GetLogger): Router {
  const router = new Router();
  router.post('/api/client-log', createClientLogHandler(getLogger));
  return router;
}

/** Always answers 200: a page that cannot log must not start to log about that. */
function createClientLogHandler(getLogger: GetLogger): (ctx: Context) => void {
  return (ctx) => {
    const { entries } = bodyOf(ctx);
    const batch: unknown[] = Array.isArray(entries) ? entries.slice(0, MAX_ENTRIES_PER_REQUEST) : [];
    ctx.body = { accepted: batch.filter((raw) => processEntry(getLogger, raw)).length };
  };
}

/** Replays one entry of the page; false when it is not one. */
function processEntry(getLogger: GetLogger, raw: unknown): boolean {
  try {
    if (!isRecord(raw)) return false;
    const level = VALID_LEVELS.find((valid) => valid === raw.level);
    if (!level || !isLogDomain(raw.domain)) return false;

    const message = truncateToBytes(String(raw.message ?? ''), MAX_MESSAGE_BYTES);
    const own = isRecord(raw.context) ? { ...raw.context } : {};
    for (const key of RESERVED_CONTEXT_KEYS) delete own[key];
    const context = { ...capContext(own) };
    // Set after the size cap, which must not take them away.
    if (raw.op !== undefined && raw.op !== null) context.op = String(raw.op);
    const ts = validClientTs(raw.ts);
    if (ts) context.ts = ts;

    getLogger(raw.domain, 'renderer')[level](message, context);
    return true;
  } catch {
    // `String` throws for an object without a usable `toString`, which any client can send.
    return false;
  }
}

/** The context itself, or a note of its size when it is too large to keep. */
function capContext(context: LogContext): LogContext {
  try {
    const size = Buffer.byteLength(JSON.stringify(context));
    return size <= MAX_CONTEXT_BYTES ? context : { _truncated: true, _originalBytes: size };
  } catch {
    return { _truncated: true };
  }
}

export function truncateToBytes(value: string, maxBytes: number): string {
  if (Buffer.byteLength(value) <= maxBytes) return value;
  return Buffer.from(value).subarray(0, maxBytes).toString('utf8');
}

/** The page sends its entries in batches, so the time of their arrival would put them all on one instant. */
function validClientTs(value: unknown): string | undefined {
  if (typeof value !== 'string' || !ISO_8601_INSTANT.test(value)) return undefined;
  return Number.isNaN(Date.parse(value)) ? undefined : value;
}
