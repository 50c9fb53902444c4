import type { Context } from 'koa';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { debugError } from '../logger/debug-log';
import { API_ERROR_LOG_WINDOW_MS, apiError, flushPendingApiErrorSummaries } from './api-error';

vi.mock('../logger/debug-log', () => ({ debugError: vi.fn() }));

const lines = () => vi.mocked(debugError).mock.calls.map(([, message]) => message);

function fail(code: string, status = 500, message?: string) {
  const ctx = {} as Context;
  apiError(ctx, status, code, message);
  return ctx;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.mocked(debugError).mockClear();
});
afterEach(() => {
  vi.useRealTimers();
});

describe('apiError', () => {
  it('answers with the code, the text only when there is one, and what the caller adds', () => {
    const ctx = {} as Context;
    apiError(ctx, 503, 'a.away', '', { root: '/photos', state: 'missing' });
    expect(ctx).toEqual({
      status: 503,
      body: { error: { code: 'a.away', root: '/photos', state: 'missing' } },
    });
    expect(fail('a.refused', 404, 'Not here').body).toEqual({
      error: { code: 'a.refused', message: 'Not here' },
    });
  });

  it('logs failures but no refusals', () => {
    fail('b.refused', 409);
    fail('b.failed', 500, 'disk full');
    expect(lines()).toEqual(['500 b.failed: disk full']);
  });

  it('counts the repeats of one code, without holding back another', () => {
    for (let i = 0; i <= 10; i++) fail('c.storm', 500, `try ${i}`);
    fail('c.other');
    expect(lines()).toEqual(['500 c.storm: try 0', '500 c.other']);

    vi.advanceTimersByTime(API_ERROR_LOG_WINDOW_MS);
    fail('c.storm', 500, 'later');
    expect(lines().slice(2)).toEqual([
      'c.storm: 10 further error(s) suppressed within 20s — most recent: 500 c.storm: try 10',
      '500 c.storm: later',
    ]);
  });

  it('tells of a storm that has ended when the log is opened, once', () => {
    fail('d.storm');
    fail('d.storm');
    flushPendingApiErrorSummaries();
    expect(lines()).toHaveLength(1);

    vi.advanceTimersByTime(API_ERROR_LOG_WINDOW_MS);
    flushPendingApiErrorSummaries();
    flushPendingApiErrorSummaries();
    expect(lines().slice(1)).toEqual([
      'd.storm: 1 further error(s) suppressed within 20s — most recent: 500 d.storm',
    ]);
  });
});
