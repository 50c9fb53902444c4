import { isSensitiveKey } from '../../../common/settings-defaults';
import { errorText } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import { within } from '../../lib/waits';
import { getDb, prepared } from './database';
import { isSealed, loadSealKey } from './seal';
import { type SecretStorage, systemSecretStorage } from './secret-storage';
import { isSettingLocked, type SettingRow, setSetting } from './settings';

/** The storage may ask the user to unlock it, and the window must not wait for that. */
const START_PATIENCE_MS = 3000;

/**
 * Fetches the key of the credentials and seals those that still lie in the clear. Waits only when there are sealed
 * ones, and not for long; `onLate` tells that they could be opened after all. Never fails.
 */
export async function openSealedSettings(
  onLate: () => void,
  storage: SecretStorage | undefined = systemSecretStorage(),
): Promise<void> {
  const log = getLogger('db');
  const hasSealed = credentials().some(({ value }) => isSealed(value));
  let isLate = false;
  const open = async () => {
    try {
      if (storage) await loadSealKey(storage).then(sealClearValues);
      if (isLate) onLate();
    } catch (error) {
      log.warn(`Passwords and keys are not sealed: ${errorText(error)}`);
    }
    const locked = credentials().filter(({ key }) => isSettingLocked(key)).length;
    if (locked > 0)
      log.error(`${locked} stored password(s) or key(s) cannot be opened and count as not entered`);
  };
  // The only failure left is a database that has closed: the program is ending.
  const opening = open().catch(() => {});
  if (hasSealed) isLate = (await within(START_PATIENCE_MS, opening)).outcome !== 'done';
}

function credentials(): SettingRow[] {
  const rows = prepared<SettingRow>("SELECT key, value FROM settings WHERE value <> ''").all();
  return rows.filter(({ key }) => isSensitiveKey(key));
}

function sealClearValues(): void {
  const clear = credentials().filter(({ value }) => !isSealed(value));
  if (clear.length === 0) return;
  const db = getDb();
  db.transaction(() => {
    for (const { key, value } of clear) setSetting(key, value);
  })();
  // What was overwritten still stands in free pages and in the journal.
  db.exec('VACUUM');
  db.pragma('wal_checkpoint(TRUNCATE)');
}
