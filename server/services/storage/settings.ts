import { AGENCY_KEYS, type AgencyKey } from '../../../common/agencies/agencies';
import {
  isInternalKey,
  isSensitiveKey,
  LOCKED_KEYS_ROW,
  MASKED_SENTINEL,
} from '../../../common/settings-defaults';
import { debugLog, isDebugVerbose } from '../../lib/logger/debug-log';
import { prepared } from './database';
import { hasSealKey, isSealed, seal, unseal } from './seal';

export interface SettingRow {
  key: string;
  value: string;
}

/**
 * The stored text, or null when there is no row. It knows no defaults: a reader adds its own with
 * `getSetting(key) ?? SETTINGS_DEFAULTS[key]`, so that an empty text somebody stored stays a value. A credential
 * that is sealed and cannot be opened counts as not entered.
 */
export function getSetting(key: string): string | null {
  const stored = readRow(key);
  return stored === null ? null : opened(key, stored);
}

/** Whether there is a credential that cannot be opened, for the few to whom that is not the same as none. */
export function isSettingLocked(key: string): boolean {
  return getSetting(key) === null && readRow(key) !== null;
}

export function setSetting(key: string, value: string): void {
  const stored = isSensitiveKey(key) ? seal(key, value) : value;
  prepared('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)').run(key, stored);
  if (isDebugVerbose()) {
    const isHidden = isSensitiveKey(key) || /_user|Creator|Copyright/.test(key);
    debugLog('db', `setSetting: ${key}=${isHidden ? MASKED_SENTINEL : value}`);
  }
}

/** True when there was a row to remove. */
export function deleteSetting(key: string): boolean {
  return prepared('DELETE FROM settings WHERE key = ?').run(key).changes > 0;
}

export function getAllSettings(): SettingRow[] {
  return prepared<SettingRow>('SELECT key, value FROM settings ORDER BY key')
    .all()
    .map(({ key, value }) => ({ key, value: opened(key, value) ?? '' }));
}

/** The credentials whose key may still come. Those that the key does not open are lost, and count as not entered. */
export function getLockedKeys(): string[] {
  if (hasSealKey()) return [];
  const rows = prepared<SettingRow>('SELECT key, value FROM settings').all();
  return rows.flatMap(({ key, value }) => (isSensitiveKey(key) && isSealed(value) ? [key] : []));
}

/** Why a credential is missing: who only has to unlock it must not be sent to enter it again. */
export function wordMissing(key: string, sentence: string): string {
  return getLockedKeys().includes(key) ? 'settings.credentialsLocked' : sentence;
}

/**
 * All settings as they may be shown. An empty credential stays empty, which tells "not set" from "set". Those that are
 * locked are named in a row of their own, which is there only then.
 */
export function getMaskedSettingsMap(): Record<string, string> {
  const locked = getLockedKeys();
  const shown = getAllSettings().filter(({ key }) => !isInternalKey(key));
  const isSecret = ({ key, value }: SettingRow) =>
    isSensitiveKey(key) && (value !== '' || locked.includes(key));
  return {
    ...Object.fromEntries(shown.map((row) => [row.key, isSecret(row) ? MASKED_SENTINEL : row.value])),
    ...(locked.length > 0 && { [LOCKED_KEYS_ROW]: locked.join() }),
  };
}

export function isAgencyEnabled(agency: AgencyKey): boolean {
  return (getSetting(`${agency}_enabled`) ?? 'true') === 'true';
}

export function getEnabledAgencies(): AgencyKey[] {
  return AGENCY_KEYS.filter(isAgencyEnabled);
}

function readRow(key: string): string | null {
  return prepared<{ value: string }>('SELECT value FROM settings WHERE key = ?').get(key)?.value ?? null;
}

function opened(key: string, stored: string): string | null {
  return isSensitiveKey(key) ? unseal(key, stored) : stored;
}
