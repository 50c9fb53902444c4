import Koa from 'koa';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { readBody } from '../../lib/http/request-body';
import type { LogContext, Logger } from '../../lib/logger/types';
import { createClientLogRouter, truncateToBytes } from './client-log';

interface Replayed {
  level: string;
  domain: string;
  source: string;
  message: string;
  context: LogContext;
}

let replayed: Replayed[];
let server: ReturnType<Koa['listen']>;
let url: string;

beforeAll(async () => {
  const app = new Koa();
  app.use(readBody);
  const router = createClientLogRouter((domain, source) => {
    const logAt =
      (level: string) =>
      (message: string, context: LogContext = {}) =>
        void replayed.push({ level, domain, source, message, context });
    const levels = { debug: logAt('debug'), info: logAt('info'), warn: logAt('warn'), error: logAt('error') };
    // A child is the same logger again, so calls through it would be recorded too.
    const logger: Logger = { ...levels, child: () => logger };
    return logger;
  });
  app.use(router.routes());
  await new Promise<void>((resolve) => {
    server = app.listen(0, '127.0.0.1', resolve);
  });
  const address = server.address();
  // `address` can also be a text or null by its type; for a TCP server that listens it is an
  // object, so the 0 only satisfies the compiler.
  url = `http://127.0.0.1:${typeof address === 'object' && address ? address.port : 0}/api/client-log`;
});
afterAll(() => void server.close());

beforeEach(() => {
  replayed = [];
});

async function post(body: unknown, type = 'application/json'): Promise<unknown> {
  // Strings go out as they are, which lets a test send plain text or an empty body.
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  const response = await fetch(url, { method: 'POST', headers: { 'Content-Type': type }, body: text });
  expect(response.status).toBe(200);
  return response.json();
}

const entry = { level: 'warn', domain: 'ui', message: 'hello' };

describe('a batch', () => {
  it('is taken up to the hundredth entry, in order', async () => {
    const entries = Array.from({ length: 150 }, (_, n) => ({ ...entry, message: n }));
    expect(await post({ entries })).toEqual({ accepted: 100 });
    // The numbers arrive as texts, because the route turns each message into a string.
    expect(replayed.map(({ message }) => Number(message))).toEqual(Array.from({ length: 100 }, (_, n) => n));
  });

  it('loses only its bad entries', async () => {
    // JSON carries this null along, so `String` finds no usable `toString` on the server and
    // throws.
    const unprintable = { toString: null };
    const bad = [
      null,
      [],
      'text',
      { ...entry, level: 'ERROR' },
      { ...entry, level: 3 },
      { ...entry, domain: 'nowhere' },
      { ...entry, message: unprintable },
      { ...entry, op: unprintable },
    ];
    // The good entry comes last and so shows that none of the bad ones ends the batch.
    expect(await post({ entries: [...bad, entry] })).toEqual({ accepted: 1 });
    expect(replayed).toEqual([{ ...entry, source: 'renderer', context: {} }]);
  });

  it.each([
    ['no entries', {}, undefined],
    ['entries that are no list', { entries: { 0: entry } }, undefined],
    ['a body of plain text', 'hello', 'text/plain'],
    ['no body', '', undefined],
  ])('with %s is answered too', async (_, body, type) => {
    expect(await post(body, type)).toEqual({ accepted: 0 });
  });
});

describe('an entry', () => {
  async function contextOf(raw: Record<string, unknown>): Promise<LogContext | undefined> {
    await post({ entries: [{ ...entry, ...raw }] });
    return replayed[0]?.context;
  }

  it('cannot pose as one of the server', async () => {
    const planted = { source: 'server', level: 'error', domain: 'db', ts: 'now', op: 'migrate', file: 'a' };
    // The reserved names are removed from the context, `op` and `ts` among them, and only `file`
    // is left.
    expect(await contextOf({ source: 'server', context: planted })).toEqual({ file: 'a' });
    expect(replayed[0]).toMatchObject({ source: 'renderer', level: 'warn', domain: 'ui' });
  });

  it('keeps operation and time when its context is too large', async () => {
    const ts = '2026-05-01T10:00:00.123Z';
    // Each é takes two bytes: 2494 × 2 = 4988, plus 11 for `{"text":""}`, makes 4999, above the
    // limit of 4096. Counted in characters it would be 2505 and would fit.
    expect(await contextOf({ op: 7, ts, context: { text: 'é'.repeat(2494) } })).toEqual({
      _truncated: true,
      _originalBytes: 4999,
      op: '7',
      ts,
    });
  });

  // The second time lacks the `T` and the zone. The third has the right shape, but its month 13
  // cannot be parsed. The last is a number, not a text.
  it.each([
    ['2026-05-01T10:00:00+08:00', true],
    ['2026-05-01 10:00:00', false],
    ['2026-13-45T99:99:99Z', false],
    [1777629600000, false],
  ])('with the time %s keeps it: %s', async (ts, kept) => {
    expect(await contextOf({ ts })).toEqual(kept ? { ts } : {});
  });
});

it('cuts long texts at a byte, not at a character', () => {
  expect(truncateToBytes('a'.repeat(10), 8)).toBe('a'.repeat(8));
  // é takes bytes 3 and 4, so a cut after 3 leaves half of it, which decodes to the replacement
  // character.
  expect(truncateToBytes('abé', 3)).toBe('ab\uFFFD');
  expect(truncateToBytes('abé', 4)).toBe('abé');
});
