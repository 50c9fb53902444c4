import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { copyToClipboard } from './clipboard';
import { showInFileManager } from './file-manager';
import { getWindowsDrives } from './native-pickers';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-programs-'));
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

function install(program: string, script: string): void {
  writeFileSync(join(folder, program), `#!/bin/sh\ncd '${folder}'\n${script}\n`);
  chmodSync(join(folder, program), 0o755);
}

describe.skipIf(process.platform === 'win32')('programs of other systems', () => {
  test('the file manager opens folders, and runs nothing that was uploaded', async () => {
    for (const program of ['explorer', 'open']) {
      install(program, `printf '%s ' "$@" > new; mv new '${program}.args'`);
    }
    for (const name of ['a.exe', 'a.jpg']) writeFileSync(join(folder, name), '');
    const argsFor = async (platform: 'win32' | 'darwin', path: string, select: boolean) => {
      const record = join(folder, platform === 'win32' ? 'explorer.args' : 'open.args');
      rmSync(record, { force: true });
      await showInFileManager(path, select, platform);
      await expect.poll(() => existsSync(record)).toBe(true);
      return readFileSync(record, 'utf8').trim();
    };
    const [program, photo] = [join(folder, 'a.exe'), join(folder, 'a.jpg')];
    expect(await argsFor('win32', folder, false)).toBe(folder);
    expect(await argsFor('win32', photo, true)).toBe(`/select, ${photo}`);
    expect(await argsFor('win32', program, false)).toBe(`/select, ${program}`);
    expect(await argsFor('darwin', folder, false)).toBe(folder);
    expect(await argsFor('darwin', photo, false)).toBe(photo);
    expect(await argsFor('darwin', program, false)).toBe(`-R ${program}`);
  });

  test('each clipboard tool gets the text in the encoding that it reads', async () => {
    install('clip', 'cat > clip.text');
    install('pbcopy', 'cat > pbcopy.text; echo "$LC_CTYPE" > locale');
    const read = (name: string) => readFileSync(join(folder, name));
    await copyToClipboard('香港', 'win32');
    await copyToClipboard('香港', 'darwin');
    expect(read('clip.text').toString('utf16le')).toBe('香港');
    expect([read('pbcopy.text').toString(), read('locale').toString()]).toEqual(['香港', 'UTF-8\n']);
  });

  test('drives come from wmic, else from PowerShell, else there is C:', async () => {
    expect(await getWindowsDrives()).toEqual(['C:\\']);
    install('powershell', `printf 'C:\\\\\\r\\nE:\\\\\\r\\n'`);
    expect(await getWindowsDrives()).toEqual(['C:\\', 'E:\\']);
    install('wmic', `printf 'Name  \\r\\r\\nC:    \\r\\r\\nM:    \\r\\r\\n'`);
    expect(await getWindowsDrives()).toEqual(['C:\\', 'M:\\']);
    install('wmic', 'echo D:; exit 1');
    expect(await getWindowsDrives()).toEqual(['C:\\', 'E:\\']);
  });
});
