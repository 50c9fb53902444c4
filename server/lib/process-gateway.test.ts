import { afterEach, describe, expect, it, vi } from 'vitest';

const start = vi.hoisted(() => ({ spawn: vi.fn(), exec: vi.fn(), execFile: vi.fn() }));
vi.mock('node:child_process', () => start);

import {
  execConsole,
  execFileConsole,
  execFileGui,
  type ProcessCallback,
  spawnConsole,
  spawnGui,
} from './process-gateway';

const realPlatform = process.platform;
const pretend = (platform: NodeJS.Platform) =>
  Object.defineProperty(process, 'platform', { value: platform });

afterEach(() => {
  pretend(realPlatform);
  vi.clearAllMocks();
});

describe('process gateway', () => {
  it.each([
    ['C:\\Windows\\explorer.exe', 'spawnConsole', () => spawnConsole('C:\\Windows\\explorer.exe')],
    ['/usr/bin/xdg-open', 'execFileConsole', () => execFileConsole('/usr/bin/xdg-open')],
    ['EXPLORER.EXE', 'execFileConsole', () => execFileConsole('EXPLORER.EXE')],
  ])('refuses to start %s without a window', (program, member, run) => {
    expect(run).toThrow(
      `proc: "${program}" is a known GUI target and must not be launched through ${member}. `,
    );
    expect(start.spawn).not.toHaveBeenCalled();
    expect(start.execFile).not.toHaveBeenCalled();
  });

  it('hides the console on Windows, even against the caller, and never a window program', () => {
    pretend('win32');
    spawnConsole('ffmpeg', ['-version'], { windowsHide: false });
    expect(start.spawn).toHaveBeenLastCalledWith('ffmpeg', ['-version'], { windowsHide: true });
    execConsole('clip', vi.fn<ProcessCallback>());
    expect(start.exec.mock.lastCall?.[1]).toEqual({ windowsHide: true });
    spawnGui('explorer.exe', ['C:\\'], { windowsHide: false });
    expect(start.spawn).toHaveBeenLastCalledWith('explorer.exe', ['C:\\'], { windowsHide: false });
  });

  it('passes options on as they are elsewhere', () => {
    pretend('linux');
    const options = { cwd: '/' };
    spawnConsole('ffmpeg', [], options);
    expect(start.spawn.mock.lastCall?.[2]).toBe(options);
  });

  it('takes the callback in the place of what is left out', () => {
    pretend('linux');
    const done = vi.fn<ProcessCallback>();
    execFileGui('xdg-open', done);
    expect(start.execFile).toHaveBeenLastCalledWith('xdg-open', [], undefined, done);
    execFileConsole('ffprobe', ['-version'], done);
    expect(start.execFile).toHaveBeenLastCalledWith('ffprobe', ['-version'], undefined, done);
  });
});
