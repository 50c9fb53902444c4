import { afterEach, describe, expect, it, vi } from 'vitest';
import { setDebugLogs } from './core';
import { NoopReporter } from './error-reporter';
import { getLogger, initProcessLogger } from './registry';

afterEach(() => {
  vi.restoreAllMocks();
  setDebugLogs(false);
});

it('hands out one logger a domain and source, until the process logger is built anew', () => {
  const early = getLogger('db');
  expect(getLogger('db')).toBe(early);
  expect(getLogger('db', 'shell')).not.toBe(early);
  initProcessLogger(new NoopReporter(), false);
  expect(getLogger('db')).not.toBe(early);
});

it('reports errors, and nothing else', () => {
  const reporter = new NoopReporter();
  const captured = vi.spyOn(reporter, 'captureException');
  initProcessLogger(reporter, false);
  setDebugLogs(true);
  const error = new Error('refused');
  getLogger('db').warn('slow');
  getLogger('db').error('failed', { error, op: 'open', source: 'mine' });
  getLogger('db').error('no error object', { error: 'text' });
  expect(captured.mock.calls).toEqual([
    [error, { domain: 'db', op: 'open', source: 'mine', error }],
    [new Error('no error object'), { domain: 'db', source: 'server', error: 'text' }],
  ]);
});

describe('the console', () => {
  it.each([
    [true, [expect.stringMatching(/^\[\d\d:\d\d:\d\d\]\[info\]\[adobe:login\] done {"tries":2}$/)]],
    [false, []],
  ])('in a development run (%s) shows the entries', (dev, lines) => {
    const out = vi.spyOn(console, 'log').mockImplementation(() => {});
    const err = vi.spyOn(console, 'error').mockImplementation(() => {});
    initProcessLogger(new NoopReporter(), dev);
    getLogger('adobe').info('done', { op: 'login', tries: 2 });
    getLogger('adobe').error('failed');
    expect(out.mock.calls.flat()).toEqual(lines);
    expect(err.mock.calls.flat()).toEqual(dev ? [expect.stringMatching(/\]\[error\]\[adobe\] failed$/)] : []);
  });
});
