import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { getAppDataDir } from './app-data-dir';

const home = mkdtempSync(join(tmpdir(), 'corvalo-home-'));

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

const program = 'corvalo/package.json';
const library = 'corvalo/microstock.db';
const besideIt = 'corvalo-library/microstock.db';

test.each<[string, string[], string, string?]>([
  ['usually', [], 'corvalo'],
  ['with the program in its place', [program], 'corvalo-library'],
  ['after the program has gone', [besideIt], 'corvalo-library'],
  ['when it has long been among the files of the program', [program, library], 'corvalo'],
  ['beside the program when an empty file came among its own', [program, library], 'corvalo-library', ''],
  ['when there are two', [program, library, besideIt], 'corvalo'],
])('finds the library in the home folder %s', (name, files, expected, content = 'x') => {
  const own = join(home, name);
  for (const file of files.map((path) => join(own, path))) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
  vi.stubEnv('HOME', own);
  expect(getAppDataDir()).toBe(join(own, expected));
  // It stays where it is while the program runs.
  rmSync(own, { recursive: true, force: true });
  expect(getAppDataDir()).toBe(join(own, expected));
});

test('goes by the environment of the moment, and by APPDATA first', () => {
  mkdirSync(join(home, 'corvalo'), { recursive: true });
  writeFileSync(join(home, program), '');
  vi.stubEnv('HOME', home);
  expect(getAppDataDir()).toBe(join(home, 'corvalo-library'));
  vi.stubEnv('APPDATA', home);
  expect(getAppDataDir()).toBe(join(home, 'corvalo'));
  vi.stubEnv('APPDATA', '');
  vi.stubEnv('HOME', '');
  expect(getAppDataDir()).toBe(join(process.cwd(), '.data', 'corvalo'));
});
