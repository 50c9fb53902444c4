/* Stored passwords and keys. They are locked while the user has not let Corvalo into the system's secret storage. */
import { t } from 'i18next';
import { LOCKED_KEYS_ROW, type UnlockAnswer } from '../../../common/settings-defaults';
import { callServer, fetchJson } from '../client/api';
import { pageQueryClient } from '../client/query-client';
import { notify } from '../shell/toast';
import { settingsQuery } from './settings';

/**
 * Comes before what the user presses if that needs one of these credentials, and never before work that begins by
 * itself: the system may ask the user once more to unlock them. Gives the words for those that stay locked.
 */
export async function unlockCredentials(keys: readonly string[]): Promise<string | undefined> {
  const known = pageQueryClient()?.getQueryData(settingsQuery.queryKey)?.[LOCKED_KEYS_ROW]?.split(',');
  const isLocked = (locked: readonly string[] = []) => keys.some((key) => locked.includes(key));
  if (!isLocked(known)) return undefined;
  // Without an answer, what was pressed will say itself that the server is away.
  const answer = await callServer<UnlockAnswer>('/api/settings/unlock', { method: 'POST' }).catch(() => null);
  return isLocked(answer?.body?.locked) ? t('errors:settings.credentialsLocked') : undefined;
}

/** The same for what has no place of its own to show the words. */
export async function canUseCredentials(keys: readonly string[]): Promise<boolean> {
  const refusal = await unlockCredentials(keys);
  if (refusal) notify.error(refusal);
  return !refusal;
}

/** The stored text of a setting that the map shows as the mask. */
export async function revealSetting(key: string, signal?: AbortSignal): Promise<string> {
  const refusal = await unlockCredentials([key]);
  if (refusal) throw new Error(refusal);
  const address = `/api/settings/${encodeURIComponent(key)}/reveal`;
  return (await fetchJson<{ value: string }>(address, { signal })).value;
}
