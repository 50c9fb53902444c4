import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { readSettingsSnapshot } from '../../server/services/storage/settings-snapshot';
import {
  ensureRemotePort,
  generateRandomPort,
  persistRemotePortToDisk,
  RANGE_HIGH,
  RANGE_LOW,
  RESERVED_PORTS,
} from './first-port';

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(homedir(), 'port-'));
  vi.stubEnv('HOME', home);
});
afterEach(() => void vi.unstubAllEnvs());

describe('the first start', () => {
  it.each([
    ['draws a port for a new installation', {}, true, '20000'],
    ['draws one when the stored one is empty', { remotePort: '' }, true, '20000'],
    ['keeps what the user has stored', { remotePort: 'abc' }, true, 'abc'],
    ['leaves a development run alone', {}, false, undefined],
  ])('%s', async (_, stored: Record<string, string>, isInstalled, expected) => {
    const settings = { ...stored };
    // The drawn port is busy: what counts is the one that the probe found.
    const findFreePort = async () => 20_000;
    const writeRemotePort = vi.fn();
    await ensureRemotePort(settings, { isInstalled, generate: () => 10_000, findFreePort, writeRemotePort });
    expect(settings.remotePort).toBe(expected);
    expect(writeRemotePort.mock.calls).toEqual(expected === '20000' ? [['20000']] : []);
  });

  it('stores the port before there is a database', () => {
    persistRemotePortToDisk('12345');
    persistRemotePortToDisk('23456');
    expect(readSettingsSnapshot()).toEqual({ settings: { remotePort: '23456' }, isUnreadable: false });
  });

  it('tells settings that cannot be read from absent ones', () => {
    expect(readSettingsSnapshot()).toEqual({ settings: {}, isUnreadable: false });
    persistRemotePortToDisk('12345');
    writeFileSync(join(home, 'corvalo/microstock.db'), 'damaged');
    expect(readSettingsSnapshot()).toEqual({ settings: {}, isUnreadable: true });
  });
});

it('draws from the whole range and never a reserved port', () => {
  expect(generateRandomPort(() => 0.999_999_9)).toBe(RANGE_HIGH);
  const numbers = [0, (8080 - RANGE_LOW) / (RANGE_HIGH - RANGE_LOW + 1) + 1e-9, 0.5];
  const port = generateRandomPort(() => numbers.shift() ?? 0);
  expect(numbers).toEqual([]);
  expect(RESERVED_PORTS.has(port)).toBe(false);
  expect(() => generateRandomPort(() => 0)).toThrow('100 retries all hit RESERVED_PORTS');
});
