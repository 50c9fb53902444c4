import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { buildDebugLogZip, debugLogFileName, previewDebugLog } from '../server/lib/logger/debug-log-export';
import { createDebugLogIpc, type DebugLogIpcDeps, type FolderName } from './debug-log-export';

type Deps = DebugLogIpcDeps<{ isDestroyed(): boolean }>;

let home: string;
let target: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'corvalo-shell-'));
  target = join(home, 'chosen.zip');
  vi.stubEnv('HOME', home);
  vi.stubEnv('APPDATA', '');
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

function handlers(changes: Partial<Deps> = {}) {
  const server = { previewDebugLog, buildDebugLogZip: vi.fn(buildDebugLogZip), debugLogFileName };
  const showSaveDialog = vi.fn<Deps['showSaveDialog']>(async () => ({ canceled: false, filePath: target }));
  const ipc = createDebugLogIpc({
    server,
    showSaveDialog,
    getMainWindow: () => null,
    getFolder: folders({ logs: home, temp: home, documents: '/docs' }),
    files: { write: writeFile, readText: (path) => readFile(path, 'utf8'), exists: existsSync },
    app: { version: '1.2.3', platform: 'linux', arch: 'x64', osRelease: '6.1', language: 'en' },
    now: () => new Date(2026, 11, 21),
    ...changes,
  });
  return { ...ipc, showSaveDialog, build: server.buildDebugLogZip };
}

function folders(known: Partial<Record<FolderName, string>>): Deps['getFolder'] {
  return (name) => {
    const folder = known[name];
    if (folder === undefined) throw new Error(`No folder ${name}`);
    return folder;
  };
}

describe('saving', () => {
  it('writes the zip where the user chose, with a note for support', async () => {
    const { save, showSaveDialog, build } = handlers();
    expect(await save(1)).toEqual({ path: target });
    expect(readFileSync(target).toString('latin1', 0, 2)).toBe('PK');
    const defaultPath = join('/docs', 'CVO-debug-log-2026-12-21-1d.zip');
    const filters = [{ name: 'Zip', extensions: ['zip'] }];
    expect(showSaveDialog).toHaveBeenCalledWith({ defaultPath, filters }, undefined);
    expect(build.mock.calls[0]?.[0].readme.split('\n').slice(5)).toEqual([
      'Date range: 2026-12-21 – 2026-12-21 (1 day)',
      'App version: 1.2.3',
      'Operating system: linux x64 6.1',
      'Language: en',
      '',
    ]);
  });

  it.each([
    ['alive', false, 1],
    ['destroyed', true, 0],
  ])('shows the dialog on a window that is %s', async (_, destroyed, attached) => {
    const window = { isDestroyed: () => destroyed };
    const { save, showSaveDialog } = handlers({ getMainWindow: () => window });
    await save(7);
    expect(showSaveDialog.mock.calls.filter((call) => call[1] === window)).toHaveLength(attached);
  });

  it('builds nothing when the user cancels', async () => {
    const { save, build } = handlers({ showSaveDialog: async () => ({ canceled: true }) });
    expect(await save(7)).toEqual({ canceled: true });
    expect(build).not.toHaveBeenCalled();
  });

  it('adds the last failed start from the first place that can be read', async () => {
    writeFileSync(join(home, 'corvalo-startup-error.log'), 'from temp');
    const startupErrorText = async () => {
      const { save, build } = handlers();
      await save(3);
      return build.mock.calls[0]?.[0].startupErrorText;
    };
    expect(await startupErrorText()).toBe('from temp');
    writeFileSync(join(home, 'startup-error.log'), 'from logs');
    expect(await startupErrorText()).toBe('from logs');
  });

  it('answers with what went wrong', async () => {
    const { save } = handlers({
      showSaveDialog: async () => ({ canceled: false, filePath: join(home, 'no', 'a') }),
    });
    expect(await save(7)).toEqual({ error: expect.stringContaining('ENOENT') });
  });
});

it('refuses any other number of days', async () => {
  const { preview, save } = handlers();
  const error = 'days must be 1, 3, 7 or 14';
  expect(await preview('7' as unknown as number)).toEqual({ error });
  expect(await save(5)).toEqual({ error });
  expect(await preview(14)).toMatchObject({
    from: '2026-12-08',
    to: '2026-12-21',
    entries: [],
    approxZipBytes: 0,
  });
});
