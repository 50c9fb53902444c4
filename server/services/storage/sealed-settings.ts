import { isSensitiveKey } from '../../../common/settings-defaults';
import { errorText } from '../../lib/error-text';
import { busEmit } from '../../lib/http/event-bus';
import { getLogger } from '../../lib/logger/registry';
import { createFlights } from '../../lib/turns/one-flight';
import { within } from '../../lib/waits';
import { getDb, prepared } from './database';
import { isSealed, loadSealKey, readSealKey } from './seal';
import { type SecretStorage, systemSecretStorage } from './secret-storage';
import { getLockedKeys, isSettingLocked, type SettingRow, setSetting } from './settings';

/** The storage may ask the user to unlock it, and the window must not wait for that. */
const START_PATIENCE_MS = 3000;

const looks = createFlights<void>();
let onOpened = () => {};

/**
 * Fetches the key of the credentials and seals those that still lie in the clear. Waits only when there are sealed
 * ones, and not for long; `onLate` hears of every later moment at which they could be opened after all. Never fails.
 */
export async function openSealedSettings(
  onLate: () => void,
  storage: SecretStorage | undefined = systemSecretStorage(),
): Promise<void> {
  onOpened = onLate;
  const hasSealed = credentials().some(({ value }) => isSealed(value));
  let isLate = false;
  const opening = looks.join('key', () => open(storage, loadSealKey, () => isLate));
  if (hasSealed) isLate = (await within(START_PATIENCE_MS, opening)).outcome !== 'done';
}

/**
 * Looks for the key again, for the user may have refused to unlock the storage. It may ask once more, so this is
 * only for what somebody presses at this computer. An empty storage gets no new key, which would open nothing. Never
 * fails.
 */
export async function lookForKeyAgain(
  storage: SecretStorage | undefined = systemSecretStorage(),
): Promise<void> {
  if (getLockedKeys().length > 0) await looks.join('key', () => open(storage, readSealKey, () => true));
}

async function open(
  storage: SecretStorage | undefined,
  fetchKey: (storage: SecretStorage) => Promise<void>,
  isLate: () => boolean,
): Promise<void> {
  const log = getLogger('db');
  try {
    if (storage) {
      await fetchKey(storage);
      sealClearValues();
      if (isLate()) tellOpened();
    }
  } catch (error) {
    log.warn(`Passwords and keys are not sealed: ${errorText(error)}`);
  }
  try {
    const locked = credentials().filter(({ key }) => isSettingLocked(key)).length;
    if (locked > 0) log.error(`${locked} stored password(s) or key(s) cannot be opened`);
  } catch {
    // The database has closed: the program is ending.
  }
}

function tellOpened(): void {
  onOpened();
  busEmit('status', { type: 'settings:changed', payload: { type: 'settings:changed' } });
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
