import { chmodSync, existsSync, lstatSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, it } from 'vitest';
import { at, get, library, post, read, refused, runLibraryServer, write } from './running-library';

runLibraryServer();

const programs = join(process.env.HOME as string, 'programs');

beforeAll(() => {
  mkdirSync(programs);
  process.env.PATH = `${programs}:${process.env.PATH}`;
});

/** Puts a stand-in first on the search path; gives what it has recorded. */
function installProgram(name: string, script: string): () => string {
  const program = join(programs, name);
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
  return () => (existsSync(`${program}.record`) ? readFileSync(`${program}.record`, 'utf8') : '');
}

const RECORD_ARGUMENTS = `printf '%s\\n' "$@" > "$0.new"; mv "$0.new" "$0.record"`;

describe.skipIf(process.platform !== 'linux')('programs of this computer', () => {
  it('shows paths in the file manager', async () => {
    const record = installProgram('xdg-open', RECORD_ARGUMENTS);
    const open = async (path: string, select?: boolean) => {
      rmSync(join(programs, 'xdg-open.record'), { force: true });
      expect(await post('/api/open-in-explorer', { path, select })).toEqual([200, { ok: true }]);
      await expect.poll(record).not.toBe('');
      return record();
    };
    expect(await open(library)).toBe(`${library}\n`);
    expect(await open(write(at('a.jpg')), true)).toBe(`${library}\n`);
    expect(await open(at('a.jpg'))).toBe(`${at('a.jpg')}\n`);
    expect(await open(write(at('run.desktop')))).toBe(`${library}\n`);
  });

  it('copies a text although the tool stays in the background', async () => {
    // It stays for as long as its record does, so a request that waited for its end would never be answered.
    const stay = 'while [ -e "$0.record" ]; do sleep 0.1; done &';
    const record = installProgram('xclip', `{ printf '%s\\n' "$@"; cat; } > "$0.record"; ${stay}`);
    expect(await post('/api/clipboard', { text: 'Höhle 香港' })).toEqual([200, { ok: true }]);
    expect(record()).toBe('-selection\nclipboard\nHöhle 香港');
    rmSync(join(programs, 'xclip.record'));

    installProgram('xclip', `echo "Error: Can't open display" >&2; exit 1`);
    expect(await post('/api/clipboard', { text: 'x' })).toEqual(
      refused(500, 'generic.serverError', "Error: Can't open display"),
    );
  });

  it('gives the folder that was picked, and none when there is no picker', async () => {
    expect(await read(get('/api/pick-folder', {}))).toEqual([200, { path: null }]);
    const record = installProgram('powershell', `${RECORD_ARGUMENTS}; printf 'D:\\\\Höhle 香港\\r\\n'`);
    expect(await read(get('/api/pick-folder', {}))).toEqual([200, { path: 'D:\\Höhle 香港' }]);
    const script = record().trim().split('\n').at(-1) as string;
    expect(lstatSync(script).isFile()).toBe(true);

    // Whoever sits at another device would not see the dialog.
    const behindProxy = { 'X-Forwarded-For': '203.0.113.7' };
    expect(await read(get('/api/pick-folder', {}, behindProxy))).toEqual([200, { path: null }]);
  });
});
