import { mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { settingsRoutes } from '../../routes/settings/settings';
import { closeDatabase } from '../../services/storage/database';
import { setSetting } from '../../services/storage/settings';
import { isShutterstockSessionWarm } from '../shutterstock/portal/session/cookies';
import { PORTAL_URLS } from '../shutterstock/portal/urls';
import { loadCookieString, type SavedCookie, writeSavedCookies } from './cookies';
import { isProfileLockHeld, withProfileLock } from './profile-lock';
import { PROFILE_DIRS, resolveProfileDir } from './profiles';

vi.mock('node:fs/promises', { spy: true });

const PROFILE = PROFILE_DIRS.getty;
const HOLDER = { agency: 'getty', flow: 'submit' } as const;

const { send } = serveRoutes(settingsRoutes);

beforeAll(() => void openMemoryDatabase());
afterAll(closeDatabase);

async function signIn(name: string): Promise<void> {
  setSetting('getty_esp_username', name);
  mkdirSync(resolveProfileDir(PROFILE), { recursive: true });
  await writeSavedCookies(PROFILE, [{ name: 'id', value: '1', domain: 'portal.test' } as SavedCookie]);
}

async function save(key: string, value: string): Promise<void> {
  expect((await send('PUT', `/api/settings/${key}`, { value })).status).toBe(200);
}

const isSignedIn = () => loadCookieString(PROFILE, 'portal.test') !== '';
const startFlow = <Result>(body: () => Promise<Result>) => withProfileLock(PROFILE, body, HOLDER);

test.each([
  ['another name', 'anna', 'getty_esp_username', 'ben', false],
  ['the same name in other capitals', 'anna', 'getty_esp_username', 'Anna', true],
  ['a new password', 'anna', 'getty_esp_password', 'new', true],
  ['a name where none was stored', '', 'getty_esp_username', 'anna', true],
  ['no name, after which another may come', 'anna', 'getty_esp_username', '', false],
])('whether the next flow is still signed in after %s', async (_, former, key, value, expected) => {
  await signIn(former);
  const underWay = startFlow(async () => {
    await save(key, value);
    return isSignedIn();
  });
  expect(await underWay).toBe(true);
  expect(await startFlow(async () => isSignedIn())).toBe(expected);

  // Without a flow the saved cookies go at once.
  await signIn(former);
  await save(key, value);
  await expect.poll(() => isProfileLockHeld(PROFILE)).toBe(false);
  expect(isSignedIn()).toBe(expected);
});

test('no flow works in the profile of a former account that cannot be deleted yet', async () => {
  await signIn('anna');
  const refusal = Object.assign(new Error('EBUSY: Cookies'), { code: 'EBUSY' });
  vi.mocked(rm).mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal);
  await save('getty_esp_username', 'ben');
  const next = vi.fn(async () => isSignedIn());
  await expect(startFlow(next)).rejects.toThrow('EBUSY');
  expect(next).not.toHaveBeenCalled();
  expect(await startFlow(next)).toBe(false);
});

test("a session of the former account does not pass for Shutterstock's new login while a flow still uses it", async () => {
  const profile = PROFILE_DIRS.shutterstock;
  setSetting('shutterstock_user', 'anna');
  mkdirSync(resolveProfileDir(profile), { recursive: true });
  const { hostname } = new URL(PORTAL_URLS.portal);
  const session = { name: 'nextc.sid', value: '1', domain: hostname, expires: Date.now() } as SavedCookie;
  await writeSavedCookies(profile, [session]);
  const isReadyIn = async () => [isShutterstockSessionWarm(), loadCookieString(profile, hostname) !== ''];
  const underWay = withProfileLock(
    profile,
    async () => {
      expect(await isReadyIn()).toEqual([true, true]);
      await save('shutterstock_user', 'ben');
      return isReadyIn();
    },
    { agency: 'shutterstock', flow: 'submit' },
  );
  expect(await underWay).toEqual([false, true]);
  await expect.poll(isReadyIn).toEqual([false, false]);
});
