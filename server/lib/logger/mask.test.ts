import { createHmac } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { createMasker, loadOrCreateSalt, SALT_FILE_NAME } from './mask';

const salt = 'ab'.repeat(32);
const masker = createMasker({ homeDir: '/home/ann', hostName: 'studio-pc', salt });

function maskContext(context: Record<string, unknown>): unknown {
  return masker.maskEntry({ message: '', context }).context;
}

describe('values', () => {
  it('masks message, operation and context, and leaves the input alone', () => {
    const entry = {
      ts: 't',
      op: 'ftp-dest:ann@x.com',
      message: 'read /home/ann/a',
      context: { accessToken: 'abc', retries: NaN, files: { '/home/ann/b': ['/home/ann/b', 1] } },
    };
    const before = structuredClone(entry);
    expect(masker.maskEntry(entry)).toEqual({
      ts: 't',
      op: `ftp-dest:${masker.maskEmailTag('ann@x.com')}`,
      message: 'read ~/a',
      context: { accessToken: '<secret>', retries: NaN, files: { '~/b': ['~/b', 1] } },
    });
    expect(entry).toEqual(before);
  });

  it('returns a context without anything private as the same object', () => {
    const context = {
      n: NaN,
      when: new Date(0),
      list: [1, { a: 'b' }],
      error: new Error('/home/ann'),
      token: 5,
    };
    expect(maskContext(context)).toBe(context);
  });

  it('judges what lies under a secret key by its own keys in logs, and hides all of it in recordings', () => {
    const value = { password: { hint: 'dog', at: 5 }, 'set-cookie': ['a', ''] };
    expect(maskContext(value)).toEqual({
      password: { hint: 'dog', at: 5 },
      'set-cookie': ['<cookie>', '<cookie>'],
    });
    expect(masker.maskJson(value)).toEqual({
      password: { hint: '<secret>', at: 5 },
      'set-cookie': ['<cookie>', '<cookie>'],
    });
  });

  it('cuts cycles and what lies too deep, but no value that occurs twice', () => {
    const shared = { a: 1 };
    const cycle: Record<string, unknown> = { one: shared, two: shared };
    cycle.self = [cycle];
    expect(maskContext(cycle)).toEqual({ one: { a: 1 }, two: { a: 1 }, self: ['<circular>'] });

    const chain = (length: number): object => (length === 0 ? {} : { next: chain(length - 1) });
    expect(JSON.stringify(maskContext({ ...chain(7) }))).not.toContain('too deep');
    expect(JSON.stringify(maskContext({ ...chain(8) }))).toContain('{"next":"<too deep>"}');
  });

  it('takes the JSON form of objects that have one', () => {
    const url = new URL('http://a.b/?token=abc');
    expect(maskContext({ url, file: { toJSON: () => ({ path: '/home/ann/a' }) } })).toEqual({
      url: 'http://a.b/?token=<token>',
      file: { path: '~/a' },
    });
  });
});

describe('e-mail tags', () => {
  let folder: string;
  beforeAll(() => {
    folder = mkdtempSync(join(tmpdir(), 'corvalo-mask-'));
  });
  afterAll(() => rmSync(folder, { recursive: true, force: true }));

  it('are keyed with the text of the salt and ignore letter case', () => {
    const digest = createHmac('sha256', Buffer.from(salt, 'utf8')).update('ann@x.com').digest('hex');
    expect(masker.maskText('Ann@X.com')).toBe(`<email#${digest.slice(0, 4)}>`);
  });

  it('draw the salt of the installation at the first address, and keep it', () => {
    const appDataDir = join(folder, 'fresh');
    const mask = () => createMasker({ homeDir: '', hostName: '', appDataDir }).maskText;
    mask()('nothing private');
    expect(existsSync(appDataDir)).toBe(false);
    const tag = mask()('ann@x.com');
    const file = join(appDataDir, SALT_FILE_NAME);
    expect(readFileSync(file, 'utf8')).toMatch(/^[0-9a-f]{64}$/);
    if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(mask()('ann@x.com')).toBe(tag);
  });

  it.each([['AB'.repeat(32)], ['a'.repeat(63)]])('replace the damaged salt %s', (damaged) => {
    writeFileSync(join(folder, SALT_FILE_NAME), damaged, { mode: 0o644 });
    const fresh = loadOrCreateSalt(folder);
    expect(fresh).toMatch(/^[0-9a-f]{64}$/);
    expect(loadOrCreateSalt(folder)).toBe(fresh);
  });

  it('stay the same for the run when the salt cannot be kept', () => {
    const notAFolder = join(folder, SALT_FILE_NAME, 'below-a-file');
    expect(loadOrCreateSalt(notAFolder)).toBe(loadOrCreateSalt(notAFolder));
  });
});
