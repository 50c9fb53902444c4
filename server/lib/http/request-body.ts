import type { IncomingMessage } from 'node:http';
import type { Context, Next } from 'koa';
import { isRecord, MAX_BODY_BYTES } from '../../../common/json';
import { within } from '../waits';

const MAX_LOGIN_BYTES = 8 * 1024;
const LOGIN_PATIENCE_MS = 10_000;

const bodies = new WeakMap<IncomingMessage, Record<string, unknown>>();

/** The JSON object that the request carried; empty when it carried none. */
export function bodyOf(ctx: Context): Record<string, unknown> {
  return bodies.get(ctx.req) ?? {};
}

/**
 * Reads JSON bodies of every method and hands them to `bodyOf`. Other bodies (uploads) stay untouched
 * streams. So do forms: any web site can post a hidden form to this computer, and it must never reach a
 * route as if our own page had sent it.
 */
export async function readBody(ctx: Context, next: Next): Promise<void> {
  if (typeOf(ctx) === 'application/json') {
    const text = await readText(ctx.req, MAX_BODY_BYTES);
    if (text === undefined) return;
    bodies.set(ctx.req, parseObject(text));
  }
  await next();
}

/** What somebody sent who is not logged in. Empty for all that is too large, too slow or unreadable for a login. */
export async function readLoginBody(ctx: Context): Promise<Record<string, unknown>> {
  const type = typeOf(ctx);
  const isForm = type === 'application/x-www-form-urlencoded' && ctx.method === 'POST' && ctx.path === '/';
  if (!isForm && type !== 'application/json') return {};
  try {
    const read = await within(LOGIN_PATIENCE_MS, readText(ctx.req, MAX_LOGIN_BYTES));
    const text = (read.outcome === 'done' && read.value) || '';
    return isForm ? Object.fromEntries(new URLSearchParams(text)) : parseObject(text);
  } catch {
    return {};
  }
}

function typeOf(ctx: Context): string | undefined {
  return ctx.get('Content-Type').split(';', 1)[0]?.trim().toLowerCase();
}

function parseObject(text: string): Record<string, unknown> {
  if (text.trim() === '') return {};
  const value = parseJson(text);
  return isRecord(value) ? value : {};
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // The parser's own message quotes the body, which may be a password, and goes into the log.
    throw new Error('The request body is not valid JSON');
  }
}

/** The whole body as text, or nothing when the client left before its end. */
function readText(req: IncomingMessage, maxBytes: number): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    req.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= maxBytes) chunks.push(chunk);
      else {
        // The rest still flows past, or the client would wait for us to read it instead of reading our answer.
        chunks.length = 0;
        reject(new Error('request entity too large'));
      }
    });
    req.on('end', () => resolve(new TextDecoder().decode(Buffer.concat(chunks))));
    req.on('error', () => resolve(undefined));
    req.on('close', () => resolve(undefined));
  });
}
