/*
 * Checks which calls the gate lets through, and what the entry of such a call looks like when it
 * reaches the sinks. The loggers write to `written`, which is complete as soon as a call returns.
 * Switch and filter belong to the module, not to a logger, so each test starts with both reset.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { DEFAULT_DEBUG_TAGS, type LogDomain, type LogLevel } from '../../../common/log-domains';
import { createLogger, setDebugLogs, setDomainFilter } from './core';
import type { LogEntry, Logger } from './types';

let written: LogEntry[];

function loggerOf(domain: LogDomain): Logger {
  return createLogger({ domain, source: 'server', sinks: [{ write: (entry) => written.push(entry) }] });
}

beforeEach(() => {
  written = [];
  setDebugLogs(false);
  setDomainFilter([]);
});

describe('the gate', () => {
  const defaults = DEFAULT_DEBUG_TAGS.split(',');

  // With the switch off the filter plays no part: an error of `jobs` passes although only `ai` is
  // named. Switched on, it holds back even a warning, but `scan`, which is no domain, lets `files`
  // through.
  it.each<[boolean, string[], LogLevel, LogDomain, boolean]>([
    [false, [], 'info', 'jobs', false],
    [false, ['ai'], 'error', 'jobs', true],
    [false, [], 'debug', 'adobe', true],
    [true, defaults, 'debug', 'adobe', true],
    [true, defaults, 'info', 'files', true],
    [true, defaults, 'info', 'watcher', false],
    [true, ['ai'], 'warn', 'files', false],
    [true, [], 'info', 'files', true],
    [true, ['ai', 'scan'], 'info', 'files', true],
  ])(
    'with the switch %s and the filter %j: %s in %s passes: %s',
    (enabled, filter, level, domain, passes) => {
      // Made before switch and filter are set, as the gate reads both at each call.
      const logger = loggerOf(domain);
      setDebugLogs(enabled);
      setDomainFilter(filter);
      logger[level]('hello');
      expect(written).toHaveLength(passes ? 1 : 0);
    },
  );
});

describe('an entry', () => {
  it('gets its operation and time from the context, and the values of its parents', () => {
    const child = loggerOf('ai').child({ run: 1, file: 'a' }).child({ file: 'b' });
    child.error('failed', { file: 'c', op: 'recognize', ts: '2026-05-01T10:00:00Z' });
    // Compared as text, so the order of the members counts too. Of the three values of `file` the
    // one of the call wins.
    expect(JSON.stringify(written[0])).toBe(
      '{"ts":"2026-05-01T10:00:00Z","level":"error","domain":"ai","op":"recognize","message":"failed",' +
        '"context":{"run":1,"file":"c"},"source":"server"}',
    );
  });

  it('drops an operation or time that is no text', () => {
    loggerOf('ai').error('failed', { op: 42, ts: 42 });
    expect(written[0]).toMatchObject({ context: {}, ts: expect.stringMatching(/^\d{4}-.*Z$/) });
    expect(written[0]).not.toHaveProperty('op');
  });

  it('keeps back everything when its values cannot be read', () => {
    // The getter sits one level down, so copying the context does not run it. It throws in the
    // masking, when `op` has already been taken out.
    const context = {
      inner: {
        get broken() {
          throw new Error('no');
        },
      },
      password: 'abc',
    };
    loggerOf('ai').error('from /home/ann', { ...context, op: 'login' });
    expect(written[0]).toMatchObject({
      op: 'login',
      message: '<unmaskable>',
      context: { context: '<unmaskable>' },
    });
  });

  it('reaches the other sinks when one fails', () => {
    const broken = {
      write() {
        throw new Error('no');
      },
    };
    // The broken sink comes first: an error that escaped would end the loop before the other.
    const sinks = [broken, { write: (entry: LogEntry) => written.push(entry) }];
    createLogger({ domain: 'ai', source: 'server', sinks }).error('failed');
    expect(written).toHaveLength(1);
  });
});
