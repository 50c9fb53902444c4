import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { LOCKED_KEYS_ROW, MASKED_SENTINEL } from '../../../common/settings-defaults';
import { getAppDataDir } from '../../lib/app-data-dir';
import { closeDatabase, DATABASE_FILE, getDb, initDatabase } from './database';
import { forgetSealKey } from './seal';
import { lookForKeyAgain, openSealedSettings } from './sealed-settings';
import { type SecretStorage, systemSecretStorage } from './secret-storage';
import { getLockedKeys, getMaskedSettingsMap, getSetting, isSettingLocked, setSetting } from './settings';
import { readSettingsFromDb } from './settings-snapshot';

const KEYS = ['adobestock_pass', 'aiApiKey:openai', 'ftpDestPassword:abc'];

function memoryStorage(): SecretStorage {
  const entries = new Map<string, string>();
  return {
    get: async (name) => entries.get(name) ?? null,
    set: async (name, value) => void entries.set(name, value),
  };
}

const LOCKED: SecretStorage = { get: () => Promise.reject(new Error('locked')), set: async () => {} };

async function start(storage?: SecretStorage, onLate = () => {}): Promise<void> {
  forgetSealKey();
  await openSealedSettings(onLate, storage);
  // The first sealing is not waited for.
  await new Promise(setImmediate);
}

const onDisk = () =>
  readdirSync(getAppDataDir())
    .filter((name) => name.startsWith(DATABASE_FILE))
    .map((name) => readFileSync(join(getAppDataDir(), name), 'latin1'))
    .join();
const rows = () => getDb().prepare('SELECT * FROM settings ORDER BY key').all();

beforeEach(() => {
  forgetSealKey();
  initDatabase().exec('CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT NOT NULL)');
  for (const key of KEYS) setSetting(key, `hunter2 ü ${key}`);
  setSetting('language', 'en');
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  closeDatabase();
  rmSync(getAppDataDir(), { recursive: true });
});

it('seals what lay in the clear and what comes later, and leaves no trace of it in the files', async () => {
  expect(onDisk()).toContain('hunter2');
  const storage = memoryStorage();
  await start(storage);
  setSetting('remotePassword', 'hunter2 later');
  expect(onDisk()).not.toContain('hunter2');
  expect(readSettingsFromDb()).toEqual({ language: 'en' });

  await start(storage);
  expect(KEYS.map(getSetting)).toEqual(KEYS.map((key) => `hunter2 ü ${key}`));
  expect(getSetting('remotePassword')).toBe('hunter2 later');
});

it.each([
  ['no storage', undefined],
  ['a locked storage', LOCKED],
  ['a storage that keeps nothing', { get: async () => null, set: async () => {} }],
])('with %s the values stay as they were entered', async (_, storage) => {
  const before = rows();
  await start(storage);
  expect(rows()).toEqual(before);
});

it.each([
  ['a locked storage', LOCKED, [MASKED_SENTINEL, KEYS.join()]],
  ['the storage of another computer', memoryStorage(), ['', undefined]],
])('with %s sealed values cannot be read, and come back with their key', async (_, other, shown) => {
  const storage = memoryStorage();
  await start(storage);
  await start(other);
  expect([getSetting('adobestock_pass'), isSettingLocked('adobestock_pass')]).toEqual([null, true]);
  const { adobestock_pass, [LOCKED_KEYS_ROW]: locked } = getMaskedSettingsMap();
  expect([adobestock_pass, locked]).toEqual(shown);
  await start(storage);
  expect(getSetting('adobestock_pass')).toBe('hunter2 ü adobestock_pass');
});

it('starts without the key while the user is asked to unlock it', async () => {
  const storage = memoryStorage();
  await start(storage);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const slow = (name: string) =>
    new Promise((done) => setTimeout(done, 60_000)).then(() => storage.get(name));
  const onLate = vi.fn();
  await Promise.all([start({ ...storage, get: slow }, onLate), vi.advanceTimersByTimeAsync(3000)]);
  expect(getSetting('adobestock_pass')).toBeNull();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([onLate.mock.calls.length, isSettingLocked('adobestock_pass')]).toEqual([1, false]);
});

it('looks again when told to, once for all who wait, and gives an empty storage no new key', async () => {
  const storage = memoryStorage();
  await start(storage);
  const onLate = vi.fn();
  await start(LOCKED, onLate);
  const set = vi.fn();
  await lookForKeyAgain({ get: async () => null, set });
  expect([set.mock.calls, getLockedKeys()]).toEqual([[], KEYS]);

  const get = vi.fn(storage.get);
  await Promise.all([lookForKeyAgain({ ...storage, get }), lookForKeyAgain({ ...storage, get })]);
  await lookForKeyAgain({ ...storage, get });
  expect([get.mock.calls.length, onLate.mock.calls.length, getLockedKeys()]).toEqual([1, 1, []]);
  expect(getSetting('adobestock_pass')).toBe('hunter2 ü adobestock_pass');
});

it("keeps a temporary data folder from the computer's real storage, also without the switch", () => {
  vi.stubEnv('CVO_SECRET_STORAGE', '');
  expect(systemSecretStorage()).toBeUndefined();
});
