/*
 * Checks logging under free-form tags from the call to the day file and back through the two views
 * of it. Each test has its own home folder, and what goes to the console is collected in `out` and
 * `err`. The module keeps its sink, loggers, switch and filter between calls, so all of them are
 * reset before each test.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { outwaitMidnight } from '../../../tests/midnight';
import {
  clearDebugLog,
  clearErrorLog,
  debugError,
  debugLog,
  readDebugLog,
  readErrorLog,
  setDebugLogs,
  setDebugTags,
} from './debug-log';
import { dayFileName, localDate, resolveLogDir } from './log-files';
import { targetOfTag } from './tag-map';

// The log file is named after the local date: a test running across midnight would write to one
// file and look into another.
await outwaitMidnight();

let home: string;
let out: string[];
let err: string[];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'corvalo-tags-'));
  // Comes before `clearDebugLog` below, which rewrites the day file and must find the folder of
  // this test.
  vi.stubEnv('HOME', home);
  vi.stubEnv('APPDATA', '');
  out = [];
  err = [];
  vi.spyOn(console, 'log').mockImplementation((line) => out.push(line));
  vi.spyOn(console, 'error').mockImplementation((line) => err.push(line));
  setDebugLogs(false);
  setDebugTags([]);
  // A sink that an earlier test left open would still write to that test's folder.
  clearDebugLog();
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

function todayFile(): string {
  return join(resolveLogDir(), dayFileName(localDate(new Date())));
}

function writeToday(lines: string[]): void {
  mkdirSync(resolveLogDir(), { recursive: true });
  writeFileSync(todayFile(), lines.map((line) => `${line}\n`).join(''));
}

describe('tags', () => {
  // A tag without a target of its own goes to `jobs` and stays readable as `op`. Case counts, so
  // `Adobe` is such a tag, and so is `constructor`, which a bare lookup in an object would find
  // among the inherited members.
  it.each([
    ['SS', { domain: 'shutterstock' }],
    ['adobe-api', { domain: 'adobe', op: 'api' }],
    ['adobe-session', { domain: 'adobe', op: 'session' }],
    ['exif-stamp', { domain: 'files', op: 'stamp' }],
    ['events', { domain: 'http', op: 'sse' }],
    ['ftp-dest:My NAS', { domain: 'ftp-destinations', op: 'ftp-dest:My NAS' }],
    ['Adobe', { domain: 'jobs', op: 'Adobe' }],
    ['constructor', { domain: 'jobs', op: 'constructor' }],
  ])('%s', (tag, target) => {
    expect(targetOfTag(tag)).toEqual(target);
  });

  // The last two columns count the lines in the file and on the console. An agency line is always
  // written, but echoed only if both switch and filter allow it.
  it.each([
    ['switched off', false, [], 1, 0],
    ['a filter without the agency', true, ['files'], 1, 0],
    ['no filter', true, [], 1, 1],
  ])('an agency line with %s', (_, enabled, tags, written, echoed) => {
    setDebugLogs(enabled);
    setDebugTags(tags);
    debugLog('SS', 'uploaded', 3, 'files');
    // `domain` is followed directly by `message`, so this also shows that a tag without an `op`
    // leaves no trace of one.
    expect(readDebugLog().match(/"domain":"shutterstock","message":"uploaded 3 files"/g)).toHaveLength(
      written,
    );
    expect(out).toHaveLength(echoed);
  });

  it('an error is always written and shown, without secrets', () => {
    // Errors are printed on every platform but Windows, so the test sets one to give the same
    // result everywhere.
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('linux');
    debugError('scan', 'failed for ann@x.com:', { password: 'abc', tries: 2 });
    platform.mockRestore();
    const text = /failed for <email#[0-9a-f]{4}>: {"password":"<secret>","tries":2}/;
    expect(err).toEqual([expect.stringMatching(text)]);
    expect(err[0]).toMatch(/^\[\d\d:\d\d:\d\d\]\[scan\] ERROR: /);
    // Parsing the whole view as one object works only while it holds exactly one line.
    expect(JSON.parse(readErrorLog())).toMatchObject({
      level: 'error',
      domain: 'files',
      op: 'scan',
      message: expect.stringMatching(text),
    });
  });

  it('an error prints nothing on Windows', () => {
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
    debugError('scan', 'failed');
    platform.mockRestore();
    expect(err).toEqual([]);
    expect(JSON.parse(readErrorLog())).toMatchObject({ message: 'failed' });
  });

  it('a line that the gate holds back is written nowhere', () => {
    // `scan` belongs to `files`, which is no agency, and the switch is off, so an info line stops
    // at the gate.
    debugLog('scan', 'hello');
    expect(readDebugLog()).toBe('');
    expect(out).toEqual([]);
  });
});

describe("today's log", () => {
  // The message speaks of an error in an info line, so a mere search for the word would take it
  // for one.
  const info = (n: number) => JSON.stringify({ level: 'info', message: `level "error" ${n}` });
  const error = (n: number) => JSON.stringify({ level: 'error', message: String(n) });

  it('is read by level and from its end', () => {
    const errors = Array.from({ length: 600 }, (_, n) => error(n));
    // The last two lines are no errors and take no room from the 500: lines are chosen first and
    // counted after, which leaves errors 100 to 599.
    writeToday([...errors, 'not JSON', info(1)]);
    expect(readErrorLog(500)).toBe(errors.slice(100).join('\n'));
    expect(readDebugLog(2)).toBe(`not JSON\n${info(1)}`);
  });

  // A line that is not JSON counts as no error, so it goes with the debug view and stays when the
  // errors are cleared.
  it.each([
    ['the debug view keeps the errors', clearDebugLog, [error(1), error(2)]],
    ['the error view keeps the rest', clearErrorLog, [info(1), 'not JSON', info(2)]],
  ])('cleared in %s', (_, clear, kept) => {
    writeToday([info(1), error(1), 'not JSON', error(2), info(2)]);
    clear();
    expect(readFileSync(todayFile(), 'utf8')).toBe(`${kept.join('\n')}\n`);
  });

  it('goes on after it was cleared', () => {
    debugLog('SS', 'one');
    clearDebugLog();
    debugLog('SS', 'two');
    // Had `one` survived, there would be two lines here, and parsing them would fail.
    expect(JSON.parse(readDebugLog()).message).toBe('two');
  });
});
