import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { Logger } from '../../server/lib/logger/types';
import { createFailureNets, type FailureNetDeps } from './startup-failure';

let folder: string;

beforeEach(() => {
  folder = join(mkdtempSync(join(homedir(), 'failure-')), 'log');
});

function nets(changes: Partial<FailureNetDeps> = {}) {
  const showError = vi.fn(async (_title: string, _text: string) => {});
  const quit = vi.fn();
  const deps = {
    appVersion: () => '1.2.3',
    browserVersion: () => undefined,
    logFolder: () => folder,
    dataFolder: () => '/data',
  };
  return { ...createFailureNets({ ...deps, showError, quit, ...changes }), showError, quit };
}

describe('before the page has loaded', () => {
  it('writes the first failure down, shows it once and ends', async () => {
    const { routeGlobalFailure, handleStartupFailure, showError, quit } = nets({
      supportAddress: 'help@example.org',
    });
    await Promise.all([
      handleStartupFailure('plain text'),
      routeGlobalFailure('uncaughtException', new Error('second')),
    ]);
    const file = join(folder, 'startup-error.log');
    const lines = readFileSync(file, 'utf8').split('\n');
    expect(lines).toHaveLength(11);
    expect(lines.slice(1, 3)).toEqual(['App version: 1.2.3', 'Browser: unknown']);
    expect(lines.slice(7)).toEqual([
      'Error name: Error',
      'Error message: plain text',
      'Error stack: (no stack)',
      '',
    ]);
    const text = `Error: plain text\n\nDetails saved to: ${file}\n\nPlease report this at: help@example.org`;
    expect(showError.mock.calls).toEqual([['Corvalo failed to start', text]]);
    expect(quit).toHaveBeenCalledOnce();
  });

  it('tells how to get a part loaded that Windows has blocked', async () => {
    const blocked = Object.assign(new Error('better_sqlite3.node'), { code: 'ERR_DLOPEN_FAILED' });
    const advised = async () => {
      const { handleStartupFailure, showError } = nets();
      await handleStartupFailure(blocked);
      return showError.mock.calls[0]?.[1].includes('switch off Smart App Control');
    };
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
    const onWindows = await advised();
    platform.mockReturnValue('darwin');
    const onMac = await advised();
    platform.mockRestore();
    expect([onWindows, onMac]).toEqual([true, false]);
  });

  it('writes among temporary files while there is no log folder', async () => {
    const file = join(tmpdir(), 'corvalo-startup-error.log');
    const logFolder = () => {
      throw new Error('not yet');
    };
    await nets({ logFolder }).handleStartupFailure(new Error('early'));
    expect(readFileSync(file, 'utf8')).toContain('Error message: early');
    rmSync(file);
  });

  it('still shows the failure and ends when nothing can be written', async () => {
    writeFileSync(folder, 'a file in the way');
    const { handleStartupFailure, showError, quit } = nets();
    const damaged = Object.assign(new Error('file is not a database'), { code: 'SQLITE_NOTADB' });
    await handleStartupFailure(damaged);
    const text = showError.mock.calls[0]?.[1];
    expect(text).toContain(join('/data', 'microstock.db'));
    expect(text).toContain('Diagnostic log could not be written.');
    expect(quit).toHaveBeenCalledOnce();
  });
});

describe('afterwards', () => {
  it('logs failures and runs on, even when the logger fails', async () => {
    const error = vi.fn();
    const { showError, quit, ...net } = nets();
    expect([net.markStartupComplete(), net.markStartupComplete()]).toEqual([true, false]);
    net.routeGlobalFailure('unhandledRejection', 'before there is a logger');
    net.setLoggerAccessor(() => ({ error }) as unknown as Logger);
    net.routeGlobalFailure('unhandledRejection', new Error('late'));
    expect(error).toHaveBeenCalledExactlyOnceWith('unhandledRejection: late', {
      op: 'lifecycle',
      kind: 'unhandledRejection',
      stack: expect.stringContaining('late'),
    });
    error.mockImplementation(() => {
      throw new Error('disk full');
    });
    net.routeGlobalFailure('uncaughtException', new Error('later'));
    expect(quit).not.toHaveBeenCalled();
    expect(existsSync(folder)).toBe(false);
  });

  it.each([
    ['clean-exit', 'info'],
    ['killed', 'warn'],
    ['abnormal-exit', 'warn'],
    ['oom', 'error'],
    ['something new', 'error'],
  ])('logs a page process that ended with "%s" as %s', (reason, level) => {
    const logger = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
    const net = nets();
    net.setLoggerAccessor(() => logger as unknown as Logger);
    net.handleRenderProcessGone({ reason, exitCode: 9 });
    const calls = Object.entries(logger).flatMap(([name, { mock }]) =>
      mock.calls.map(([message]) => [name, message]),
    );
    expect(calls).toEqual([[level, `renderer process gone: ${reason}`]]);
  });
});
