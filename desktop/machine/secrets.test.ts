import { chmodSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { getAppDataDir } from '../../server/lib/app-data-dir';
import { getSecret } from './secrets';

it('reads an entry, and closes a file that others could read', () => {
  expect(getSecret('token')).toEqual({ value: null });
  mkdirSync(getAppDataDir(), { recursive: true });
  const file = join(getAppDataDir(), 'secrets.json');
  writeFileSync(file, '{"token":"abc","empty":""}');
  chmodSync(file, 0o644);
  expect(getSecret('token')).toEqual({ value: 'abc' });
  expect(getSecret('empty')).toEqual({ value: null });
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
});
