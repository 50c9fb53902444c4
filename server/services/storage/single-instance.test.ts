import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { claimDataFolder, claimInstance } from './single-instance';

let folder: string;

beforeEach(() => {
  folder = join(mkdtempSync(join(homedir(), 'one-')), 'data');
});

it('lets one program work in a folder and calls it when a second one starts', async () => {
  const onSecondStart = vi.fn(async () => 'shown' as const);
  expect(await claimInstance(folder, onSecondStart)).toEqual({ isFirst: true });
  expect(await claimInstance(folder, vi.fn())).toEqual({ isFirst: false, answer: 'shown' });
  expect(onSecondStart).toHaveBeenCalledOnce();
  expect(await claimInstance(`${folder}-of-another-user`, vi.fn())).toEqual({ isFirst: true });
});

it('asks the user which of two libraries is theirs, and touches neither', async () => {
  const home = mkdtempSync(join(homedir(), 'two-'));
  const folders = ['corvalo', 'corvalo-library'].map((name) => join(home, name));
  for (const folder of folders) {
    mkdirSync(folder);
    writeFileSync(join(folder, 'microstock.db'), 'x'.repeat(2_000_000));
  }
  vi.stubEnv('HOME', home);
  const refusal = await claimDataFolder(vi.fn()).catch((error: Error) => error.message);
  for (const folder of folders) {
    expect(refusal).toContain(`${folder} (its microstock.db has 2.0 MB`);
    expect(readdirSync(folder)).toEqual(['microstock.db']);
  }
  // While a program works in one of them, neither may be moved.
  await claimInstance(folders[1]!, async () => 'shown');
  expect(await claimDataFolder(vi.fn())).toEqual({ isFirst: false, answer: 'shown' });
  // A link to the one library makes no second one.
  rmSync(folders[1]!, { recursive: true });
  symlinkSync(folders[0]!, folders[1]!, 'junction');
  expect(await claimDataFolder(vi.fn())).toEqual({ isFirst: true });
  vi.unstubAllEnvs();
});

describe.skipIf(process.platform === 'win32')('the place of a program that was killed', () => {
  let socket: string;

  beforeEach(() => {
    socket = join(folder, 'window.sock');
    const script = `
      require('node:fs').mkdirSync(${JSON.stringify(folder)});
      require('node:net').createServer().listen(${JSON.stringify(socket)}, () => process.kill(process.pid, 'SIGKILL'));`;
    spawnSync(process.execPath, ['-e', script]);
    expect(existsSync(socket)).toBe(true);
  });

  it('goes to the next one', async () => {
    expect(await claimInstance(folder, vi.fn())).toEqual({ isFirst: true });
  });

  it('is not taken from another that is just taking it', async () => {
    const lock = new Database(join(folder, 'window.lock'));
    lock.exec('BEGIN EXCLUSIVE');
    const claim = claimInstance(folder, vi.fn());
    await new Promise((resolve) => setTimeout(resolve, 50));
    rmSync(socket);
    const other = createServer((line) => line.end('shown'));
    await new Promise<void>((resolve) => other.listen(socket, resolve));
    lock.close();
    expect(await claim).toEqual({ isFirst: false, answer: 'shown' });
    other.close();
  });
});
