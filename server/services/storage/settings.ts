import { AGENCY_KEYS, type AgencyKey } from '../../../common/agencies/agencies';
import { isInternalKey, isSensitiveKey, MASKED_SENTINEL } from '../../../common/settings-defaults';
import { debugLog, isDebugVerbose } from '../../lib/logger/debug-log';
import { prepared } from './database';
import { seal, unseal } from './seal';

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
    debugLog('db', `setSetting: ${key}=${isSensitiveKey(key) ? MASKED_SENTINEL : value}`);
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

/** All settings as they may be shown. An empty credential stays empty, which tells "not set" from "set". */
export function getMaskedSettingsMap(): Record<string, string> {
  const shown = getAllSettings().filter(({ key }) => !isInternalKey(key));
  return Object.fromEntries(
    shown.map(({ key, value }) => [key, value !== '' && isSensitiveKey(key) ? MASKED_SENTINEL : value]),
  );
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
