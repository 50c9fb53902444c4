import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { LogContext, LogEntry } from '../types';
import { FileSink } from './file-sink';

let logDir: string;

beforeEach(() => {
  logDir = join(mkdtempSync(join(tmpdir(), 'corvalo-log-')), 'log');
  vi.useFakeTimers({ now: new Date(2026, 11, 21, 23, 59) });
});

afterEach(() => {
  vi.useRealTimers();
  rmSync(join(logDir, '..'), { recursive: true, force: true });
});

function entry(message: string, context: LogContext = {}): LogEntry {
  return { ts: '2026-12-20T00:00:00.000Z', level: 'info', domain: 'db', message, context, source: 'server' };
}

function messagesIn(name: string): string[] {
  const lines = readFileSync(join(logDir, name), 'utf8').trimEnd().split('\n');
  return lines.map((line) => JSON.parse(line).message);
}

describe('day files', () => {
  it('change with the local date, and files past the retention go', () => {
    const sink = new FileSink({ logDir });
    sink.write(entry('before midnight'));
    const kept = ['2026-12-08.jsonl', '2020-01-01-notes.log', '2020-01-01.jsonl.2', 'old.txt'];
    const expired = [
      '2026-12-07.jsonl',
      '2026-12-07.jsonl.1',
      '2020-01-01-error.log.1',
      '2020-01-01-getty.log',
    ];
    for (const name of [...kept, ...expired]) writeFileSync(join(logDir, name), '');
    vi.setSystemTime(new Date(2026, 11, 22, 0, 0, 1));
    sink.write(entry('after midnight'));
    expect(readdirSync(logDir).sort()).toEqual([...kept, '2026-12-21.jsonl', '2026-12-22.jsonl'].sort());
    expect(messagesIn('2026-12-21.jsonl')).toEqual(['before midnight']);
    expect(messagesIn('2026-12-22.jsonl')).toEqual(['after midnight']);
  });

  it('tell nothing that an error knows besides its text', () => {
    const error = Object.assign(new Error('refused'), {
      path: '/home/ann/a',
      toJSON: () => ({ body: 'secret' }),
    });
    new FileSink({ logDir }).write(
      entry('failed', { error, list: [error], at: new Date(0), none: undefined }),
    );
    expect(readFileSync(join(logDir, '2026-12-21.jsonl'), 'utf8')).toContain(
      '"context":{"error":{},"list":[{}],"at":"1970-01-01T00:00:00.000Z"}',
    );
  });

  it('go on after the log folder was deleted, and skip what cannot be written', () => {
    const sink = new FileSink({ logDir });
    sink.write(entry('first'));
    rmSync(logDir, { recursive: true });
    sink.write(entry('lost'));
    sink.write(entry('unwritable', { inode: 1n }));
    sink.write(entry('second'));
    expect(messagesIn('2026-12-21.jsonl')).toEqual(['second']);
  });
});

describe('rotation', () => {
  const today = '2026-12-21.jsonl';
  const lineSize = JSON.stringify(entry('a')).length + 1;

  it('happens at the write after the one that fills the file, and keeps one backup', () => {
    const sink = new FileSink({ logDir, maxFileSize: lineSize * 2 - 1 });
    for (const message of ['a', 'b', 'c', 'd', 'e']) sink.write(entry(message));
    expect(messagesIn(`${today}.1`)).toEqual(['c', 'd']);
    expect(messagesIn(today)).toEqual(['e']);
  });

  it('starts at once with a file that is full already', () => {
    mkdirSync(logDir);
    writeFileSync(join(logDir, today), `${JSON.stringify(entry('old'))}\n`);
    new FileSink({ logDir, maxFileSize: 10 }).write(entry('new'));
    expect(messagesIn(`${today}.1`)).toEqual(['old']);
    expect(messagesIn(today)).toEqual(['new']);
  });

  it('never puts the young file of another sink over the full backup', () => {
    const maxFileSize = lineSize * 4;
    const [first, second] = [new FileSink({ logDir, maxFileSize }), new FileSink({ logDir, maxFileSize })];
    // The first sink fills the file but for one line, the second completes and rotates it.
    for (const message of ['a', 'b', 'c']) first.write(entry(message));
    second.write(entry('d'));
    second.write(entry('e'));
    expect(messagesIn(`${today}.1`)).toEqual(['a', 'b', 'c', 'd']);
    first.write(entry('f'));
    first.write(entry('g'));
    expect(messagesIn(`${today}.1`)).toEqual(['a', 'b', 'c', 'd']);
    expect(messagesIn(today)).toEqual(['e', 'f', 'g']);
    expect(statSync(join(logDir, today)).size).toBe(lineSize * 3);
    expect(existsSync(join(logDir, `${today}.1.1`))).toBe(false);
  });
});
