/*
 * Runs the export on day files in a temporary folder that is new for each test, with a fixed
 * `now`, so that the names and dates of a range are known. The tests follow the way of the data:
 * choosing files, reading them from the end, showing them masked, and packing them. The zip is
 * unpacked again by a small reader of its own, so names, order and contents are checked as a
 * recipient would find them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { inflateRawSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  buildDebugLogZip,
  debugLogFileName,
  listDebugLogFiles,
  previewDebugLog,
  readTailLines,
} from './debug-log-export';

/**
 * Months count from 0, so 11 is December. The time is local, like the dates in the file names, so
 * the tests hold in any time zone.
 */
const now = new Date(2026, 11, 21, 9, 30);
let logDir: string;

beforeEach(() => {
  logDir = mkdtempSync(join(tmpdir(), 'corvalo-export-'));
});

afterEach(() => rmSync(logDir, { recursive: true, force: true }));

function write(name: string, text: string): string {
  const file = join(logDir, name);
  writeFileSync(file, text);
  return file;
}

/**
 * The time is stored in UTC but made from a local one, so the preview shows 09:05:07 in every
 * zone. `more` comes last and can replace a member as well as add one.
 */
function line(message: string, more: Record<string, unknown> = {}): string {
  const ts = new Date(2026, 11, 21, 9, 5, 7).toISOString();
  return JSON.stringify({
    ts,
    level: 'warn',
    domain: 'adobe',
    message,
    context: {},
    source: 'server',
    ...more,
  });
}

it('exports the day files of the range alone, oldest part first', async () => {
  // Seven days with today reach back to the 15th, so the file of the 14th is the first one
  // outside.
  for (const name of ['2026-12-21.jsonl', '2026-12-21.jsonl.1', '2026-12-15.jsonl', '2026-12-14.jsonl'])
    write(name, '');
  // Names that nearly fit: each has a date or the right ending, but not the whole pattern.
  for (const name of ['2026-12-21-debug.log', '2026-12-21.jsonl.2', '2026-12-21.jsonl.tmp', 'notes.jsonl'])
    write(name, '');
  const names = async (days: number) =>
    (await listDebugLogFiles({ days, now, logDir })).map((file) => basename(file));
  expect(await names(7)).toEqual(['2026-12-15.jsonl', '2026-12-21.jsonl.1', '2026-12-21.jsonl']);
  expect(await names(1)).toEqual(['2026-12-21.jsonl.1', '2026-12-21.jsonl']);
  expect(await listDebugLogFiles({ days: 1, now, logDir: join(logDir, 'missing') })).toEqual([]);
  expect(debugLogFileName(now, 7)).toBe('CVO-debug-log-2026-12-21-7d.zip');
});

describe('reading from the end', () => {
  it.each([1, 2, 3, 7, 4096])('gives the same lines in chunks of %i bytes', async (chunkSize) => {
    // Small chunks split the three bytes of `三` and part a `\r` from its `\n`, so bytes must be
    // joined before they are decoded. Blank lines are left out and do not count towards the
    // maximum.
    const file = write('a', 'première\r\n\n  \nzwölf\n\r\n三\nlast');
    expect(await readTailLines(file, 9, chunkSize)).toEqual(['last', '三', 'zwölf', 'première']);
    expect(await readTailLines(file, 2, chunkSize)).toEqual(['last', '三']);
    expect(await readTailLines(write('b', 'only'), 2, chunkSize)).toEqual(['only']);
    expect(await readTailLines(write('c', 'one\n'), 1, chunkSize)).toEqual(['one']);
  });
});

describe('the preview', () => {
  it('shows entries masked, and other lines as they are', async () => {
    write('2026-12-20.jsonl', `${line('older')}\n`);
    // Valid JSON with members of the wrong kind. `String` would throw on this `level`, so such
    // values are shown as JSON, and the level then in capitals like any other.
    const strange = JSON.stringify({ ts: {}, level: { toString: null }, domain: 'ui', message: 5 });
    const entry = line('for ann@x.com', { op: 'login', context: { token: 'abc' } });
    write('2026-12-21.jsonl', [entry, 'not JSON ann@x.com', strange].join('\n'));
    const preview = await previewDebugLog({ days: 3, now, logDir });
    // The range starts on the 19th although no file is that old: it tells what was asked for, not
    // what was found.
    expect(preview).toMatchObject({ from: '2026-12-19', to: '2026-12-21', truncated: false });
    const tag = expect.stringMatching(/ <email#[0-9a-f]{4}>$/);
    expect(preview.entries).toEqual([
      { time: '{}', level: '{"TOSTRING":NULL}', area: 'ui', message: '5', context: '' },
      { time: '', level: '', area: '', message: tag, context: '' },
      {
        time: '2026-12-21 09:05:07',
        level: 'WARN',
        area: 'adobe:login',
        message: tag,
        context: '{"token":"<secret>"}',
      },
      { time: '2026-12-21 09:05:07', level: 'WARN', area: 'adobe', message: 'older', context: '' },
    ]);
  });

  it.each([
    [10, false],
    [11, true],
  ])('of %i lines with room for 10 is cut: %s', async (count, truncated) => {
    // Numbered from the oldest; the first six lines go to the backup. Of 11, the day file gives 5
    // and the backup is asked for 6 more, one beyond the limit, which shows that something was
    // cut. Of 10, only 4 and 6 are found.
    const lines = Array.from({ length: count }, (_, n) => `${line(String(n))}\n`);
    write('2026-12-21.jsonl.1', lines.slice(0, 6).join(''));
    write('2026-12-21.jsonl', lines.slice(6).join(''));
    const preview = await previewDebugLog({ days: 1, now, logDir, limit: 10 });
    expect(preview.truncated).toBe(truncated);
    expect(preview.entries.map((entry) => Number(entry.message))).toEqual(
      Array.from({ length: 10 }, (_, n) => count - 1 - n),
    );
    // The estimate covers the whole files, not just the lines shown. The lines are plain ASCII, so
    // their length in characters is their size in bytes.
    expect(preview.approxZipBytes).toBe(Math.round(lines.join('').length * 0.07));
  });
});

it('packs every file masked again', async () => {
  // A line end of Windows, a blank line and a last line without an end: in the zip both entries
  // end in a bare `\n`, and the blank line is gone.
  write('2026-12-21.jsonl', `${line('by ann@x.com')}\r\n\nplain ann@x.com`);
  write('2026-12-21.jsonl.1', '');
  const zip = await buildDebugLogZip({
    days: 1,
    now,
    logDir,
    readme: 'for ann@x.com',
    startupErrorText: 'ann@x.com',
  });
  const members = unzip(zip);
  expect([...members.keys()]).toEqual([
    'logs/2026-12-21.jsonl.1',
    'logs/2026-12-21.jsonl',
    'startup-error.log',
    'README.txt',
  ]);
  expect(members.get('logs/2026-12-21.jsonl')).toMatch(
    /"message":"by <email#.{4}>".*}\nplain <email#.{4}>\n$/,
  );
  expect(members.get('logs/2026-12-21.jsonl.1')).toBe('');
  expect(members.get('startup-error.log')).toMatch(/^<email#.{4}>$/);
  expect(members.get('README.txt')).toBe('for ann@x.com');
});

/** Reads the central directory at the end of a zip, as every unpacker does. */
function unzip(zip: Buffer): Map<string, string> {
  const members = new Map<string, string>();
  // The end record is the last one in a zip, so it is searched for backwards. It holds the number
  // of members and where their directory starts.
  const end = zip.lastIndexOf('PK\x05\x06');
  let at = zip.readUInt32LE(end + 16);
  for (let left = zip.readUInt16LE(end + 10); left > 0; left--) {
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map((offset) =>
      zip.readUInt16LE(at + offset),
    );
    const name = zip.toString('utf8', at + 46, at + 46 + nameLength!);
    const local = zip.readUInt32LE(at + 42);
    // The local header has its own lengths of name and extra field, and the latter may differ from
    // that in the directory, so the data is found with these.
    const data = local + 30 + zip.readUInt16LE(local + 26) + zip.readUInt16LE(local + 28);
    const packed = zip.subarray(data, data + zip.readUInt32LE(at + 20));
    // Works for deflated members only, which is how the export adds all of its own.
    members.set(name, inflateRawSync(packed).toString('utf8'));
    at += 46 + nameLength! + extraLength! + commentLength!;
  }
  return members;
}
