import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { broadcast } from '../../services/status-controller/broadcast';
import {
  assertProfileLockHeld,
  dedupedFlow,
  exclusiveFlow,
  isInflight,
  isProfileLockHeld,
  withProfileLock,
} from './profile-lock';
import { cleanupProfile, resolveProfileDir } from './profiles';

vi.mock('../../services/status-controller/broadcast');
beforeEach(() => void vi.mocked(broadcast).mockReset());

const HOLDER = { agency: 'adobe', flow: 'submit' } as const;

test('every spelling of a profile is one queue, which a failure does not hold up', async () => {
  const flows = Promise.allSettled([
    withProfileLock('server/submission/.profile_as', () => Promise.reject('broken'), HOLDER),
    withProfileLock('C:\\data\\.PROFILE_AS', async () => 2, { ...HOLDER, flow: 'login' }),
    withProfileLock('.profile_as', async () => 3, { ...HOLDER, flow: 'list-images' }),
  ]);
  expect([isProfileLockHeld('.profile_as'), isProfileLockHeld('.profile_ss')]).toEqual([true, false]);
  expect(await flows).toMatchObject([{ reason: 'broken' }, { value: 2 }, { value: 3 }]);
  expect(vi.mocked(broadcast).mock.calls.flat()).toMatchObject([
    { lockState: 'queued', flow: 'login', queuePosition: 1 },
    { lockState: 'queued', flow: 'list-images', queuePosition: 2 },
    ...['submit', 'login', 'list-images'].flatMap((flow) => [
      { lockState: 'running', flow },
      { lockState: 'idle', flow },
    ]),
  ]);
  expect(() => assertProfileLockHeld('.profile_as')).toThrow(TypeError);
});

test('a listener that throws costs neither the result nor the profile', async () => {
  vi.mocked(broadcast).mockImplementation(() => {
    throw new Error('listener');
  });
  expect(await withProfileLock('.profile_as', async () => 'done', HOLDER)).toBe('done');
  expect(isProfileLockHeld('.profile_as')).toBe(false);
});

test('a flow in flight is shared or refused, and runs anew afterwards', async () => {
  const run = vi.fn(async () => 'result');
  const calls = [dedupedFlow('key', run), dedupedFlow('key', run), exclusiveFlow('key', run)];
  expect(isInflight('key')).toBe(true);
  expect(await Promise.allSettled(calls)).toMatchObject([
    { value: 'result' },
    { value: 'result' },
    { reason: { message: 'submit.previousRunClosing' } },
  ]);
  await exclusiveFlow('key', run);
  expect(run).toHaveBeenCalledTimes(2);
});

test("the clean-up takes a dead Chrome's locks, and nothing of the window's profile", async () => {
  const locks = ['SingletonLock', 'Default/Local Storage/LOCK', 'Crashpad/pending/1.dmp'].map(
    (name) => `.profile_as/${name}`,
  );
  const others = ['.profile_as/cookies.json', 'window/Default/LOCK'];
  const data = resolveProfileDir('');
  for (const file of [...locks, ...others]) {
    mkdirSync(dirname(join(data, file)), { recursive: true });
    writeFileSync(join(data, file), '');
  }
  for (const name of ['.profile_as', '.profile_missing', 'window', ''])
    await cleanupProfile(resolveProfileDir(name));
  expect([...locks, ...others].filter((file) => existsSync(join(data, file)))).toEqual(others);
});
