import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { claimInstance } from './single-instance';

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

it.skipIf(process.platform === 'win32')('takes the place of a program that was killed', async () => {
  const socket = join(folder, 'window.sock');
  const script = `
    require('node:fs').mkdirSync(${JSON.stringify(folder)});
    require('node:net').createServer().listen(${JSON.stringify(socket)}, () => process.kill(process.pid, 'SIGKILL'));`;
  spawnSync(process.execPath, ['-e', script]);
  expect(existsSync(socket)).toBe(true);
  expect(await claimInstance(folder, vi.fn())).toEqual({ isFirst: true });
});
