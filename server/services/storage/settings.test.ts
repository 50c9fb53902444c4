import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isServerOwnedKey, MASKED_SENTINEL } from '../../../common/settings-defaults';
import * as tagLog from '../../lib/logger/debug-log';
import { closeDatabase, initDatabase } from './database';
import {
  deleteSetting,
  getAllSettings,
  getEnabledAgencies,
  getMaskedSettingsMap,
  getSetting,
  isAgencyEnabled,
  setSetting,
} from './settings';
import { readSettingsFromDb } from './settings-snapshot';

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'corvalo-settings-'));
  vi.stubEnv('APPDATA', root);
  initDatabase().exec('CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT NOT NULL)');
});

afterEach(() => {
  closeDatabase();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

test('keeps text as given and tells an empty value from none', () => {
  const long = JSON.stringify({ text: '“quotes” \\ \n ü 写真 '.repeat(4000) });
  expect(getSetting('theme')).toBeNull();
  setSetting('theme', 'light');
  setSetting('theme', '');
  setSetting('view.folder-tree.v2', long);
  expect([getSetting('theme'), getSetting('Theme'), getSetting('view.folder-tree.v2')]).toEqual([
    '',
    null,
    long,
  ]);
  expect(getAllSettings().map((row) => row.key)).toEqual(['theme', 'view.folder-tree.v2']);
  expect([deleteSetting('theme'), deleteSetting('theme')]).toEqual([true, false]);
});

test('masks credentials, and only them', () => {
  const shown = { aiApiKeyLegacyOwner: 'openai', adobestock_email: 'a@b.c', remotePassword: '' };
  const hidden = ['aiApiKey', 'aiApiKey:openai', 'ftpDestPassword:7', 'ddns_token', 'shutterstock_pass'];
  for (const [key, value] of Object.entries(shown)) setSetting(key, value);
  for (const key of hidden) setSetting(key, 'secret');
  expect(getMaskedSettingsMap()).toEqual({
    ...shown,
    ...Object.fromEntries(hidden.map((key) => [key, MASKED_SENTINEL])),
  });
});

test('verbose logging shows neither a credential nor a signature', () => {
  vi.spyOn(tagLog, 'isDebugVerbose').mockReturnValue(true);
  const log = vi.spyOn(tagLog, 'debugLog').mockReturnValue(undefined);
  setSetting('shutterstock_pass', 'secret');
  setSetting('releaseCreatorSignature', 'M 1 1');
  setSetting('defaultCreator', 'Ann Miller');
  setSetting('theme', 'dark');
  expect(log.mock.calls).toEqual([
    ['db', 'setSetting: shutterstock_pass=••••••'],
    ['db', 'setSetting: releaseCreatorSignature=••••••'],
    ['db', 'setSetting: defaultCreator=••••••'],
    ['db', 'setSetting: theme=dark'],
  ]);
});

test('rows of the FTP destinations belong to the server', () => {
  const keys = [
    'ftpDestinations',
    'ftpDestRetiredIds',
    'ftpDestPassword:',
    'ftpDestPassword:3',
    'ftpDestMaxRuns',
  ];
  expect(keys.map(isServerOwnedKey)).toEqual([true, true, true, true, false]);
});

test('an agency is on without a row, and with one only when it says "true"', () => {
  for (const [value, enabled] of [
    ['false', false],
    ['1', false],
    ['', false],
    ['true', true],
  ] as const) {
    setSetting('getty_enabled', value);
    expect(isAgencyEnabled('getty'), value).toBe(enabled);
  }
  setSetting('shutter_enabled', 'false');
  expect(getEnabledAgencies()).toEqual(['adobe', 'getty']);
});

test('the snapshot reads the file without a connection and never fails', () => {
  setSetting('remotePort', '4711');
  closeDatabase();
  expect(readSettingsFromDb()).toEqual({ remotePort: '4711' });

  vi.stubEnv('APPDATA', join(root, 'nobody'));
  expect(readSettingsFromDb()).toEqual({});
  initDatabase();
  closeDatabase();
  expect(readSettingsFromDb()).toEqual({});

  mkdirSync(join(root, 'broken', 'corvalo'), { recursive: true });
  writeFileSync(join(root, 'broken', 'corvalo', 'microstock.db'), 'x'.repeat(5000));
  vi.stubEnv('APPDATA', join(root, 'broken'));
  expect(readSettingsFromDb()).toEqual({});
});
