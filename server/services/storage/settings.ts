import { AGENCY_KEYS, type AgencyKey } from '../../../common/agencies/agencies';
import { isInternalKey, isSensitiveKey, MASKED_SENTINEL } from '../../../common/settings-defaults';
import { debugLog, isDebugVerbose } from '../../lib/logger/debug-log';
import { prepared } from './database';

export interface SettingRow {
  key: string;
  value: string;
}

/**
 * The stored text, or null when there is no row. It knows no defaults: a reader adds its own with
 * `getSetting(key) ?? SETTINGS_DEFAULTS[key]`, so that an empty text somebody stored stays a value.
 */
export function getSetting(key: string): string | null {
  return prepared<{ value: string }>('SELECT value FROM settings WHERE key = ?').get(key)?.value ?? null;
}

export function setSetting(key: string, value: string): void {
  prepared('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)').run(key, value);
  if (isDebugVerbose()) {
    debugLog('db', `setSetting: ${key}=${isSensitiveKey(key) ? MASKED_SENTINEL : value}`);
  }
}

/** True when there was a row to remove. */
export function deleteSetting(key: string): boolean {
  return prepared('DELETE FROM settings WHERE key = ?').run(key).changes > 0;
}

export function getAllSettings(): SettingRow[] {
  return prepared<SettingRow>('SELECT key, value FROM settings ORDER BY key').all();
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
