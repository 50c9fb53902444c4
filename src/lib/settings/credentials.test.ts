import { afterEach, expect, test, vi } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { createQueryClient } from '../client/query-client';
import { initI18n } from '../text/i18n';
import { revealSetting, unlockCredentials } from './credentials';
import { settingsQuery } from './settings';

initI18n();
const LOCKED = expect.stringContaining('passwords are locked');

afterEach(() => vi.unstubAllGlobals());

function openPage(settings: Record<string, string>): void {
  const client = createQueryClient();
  client.setQueryData(settingsQuery.queryKey, settings);
  vi.stubGlobal('__QUERY_CLIENT__', client);
}

test('only a press that needs a locked credential has the server look, once each', async () => {
  let locked = ['a_pass', 'b_pass'];
  const asked = serve({ 'POST /api/settings/unlock': () => ({ locked }), '*': () => ({ value: 'secret' }) });
  openPage({ a_pass: '••••••', lockedCredentials: 'a_pass,b_pass' });
  expect(await unlockCredentials(['c_pass'])).toBeUndefined();
  expect(asked).toEqual([]);
  expect(await unlockCredentials(['a_pass', 'b_pass'])).toEqual(LOCKED);
  await expect(revealSetting('a_pass')).rejects.toThrow('passwords are locked');
  expect(asked).toEqual(['POST /api/settings/unlock', 'POST /api/settings/unlock']);
  locked = [];
  expect(await revealSetting('a_pass')).toBe('secret');
});
