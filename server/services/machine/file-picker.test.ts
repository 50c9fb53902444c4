import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pickFiles } from './file-picker';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-picker-'));
  vi.stubEnv('PATH', folder);
  vi.stubEnv('DISPLAY', ':0');
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

function install(picker: string): void {
  writeFileSync(join(folder, 'zenity'), `#!/bin/sh\n${picker}\n`);
  chmodSync(join(folder, 'zenity'), 0o755);
}

test.skipIf(process.platform === 'win32')(
  'gives the chosen files, and none when the user cancels',
  async () => {
    install(`printf '/a/Höhle 香港.jpg\\r\\n/a/two.mov\\n\\n'; echo warning >&2`);
    expect(await pickFiles('linux')).toEqual(['/a/Höhle 香港.jpg', '/a/two.mov']);
    install('echo /a/half.jpg; exit 1');
    expect(await pickFiles('linux')).toEqual([]);
    install(`echo 'Gtk-WARNING **: cannot open display: :0' >&2; exit 1`);
    expect(await pickFiles('linux')).toBe('no picker');
  },
);

test('tells a computer without a picker from a user who cancels', async () => {
  expect(await pickFiles('linux')).toBe('no picker');
});
