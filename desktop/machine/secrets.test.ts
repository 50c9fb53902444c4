import { chmodSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { getAppDataDir } from '../../server/lib/app-data-dir';
import { getSecret } from './secrets';

it('reads an entry, and closes a file that others could read', async () => {
  expect(await getSecret('token')).toEqual({ value: null });
  mkdirSync(getAppDataDir(), { recursive: true });
  const file = join(getAppDataDir(), 'secrets.json');
  writeFileSync(file, '{"token":"abc","empty":""}');
  chmodSync(file, 0o644);
  expect(await getSecret('token')).toEqual({ value: 'abc' });
  expect(await getSecret('empty')).toEqual({ value: null });
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
});

it("asks the system's storage first, and the file when that has nothing or fails", async () => {
  mkdirSync(getAppDataDir(), { recursive: true });
  writeFileSync(join(getAppDataDir(), 'secrets.json'), '{"token":"of the file"}');
  const ask = async (get: () => Promise<string | null>) =>
    (await getSecret('token', { get, set: async () => {} })).value;
  expect(await ask(async () => 'of the system')).toBe('of the system');
  expect(await ask(async () => null)).toBe('of the file');
  expect(await ask(() => Promise.reject(new Error('locked')))).toBe('of the file');
});
