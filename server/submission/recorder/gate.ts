/* The switch "Record agency replies". A recording point asks it before it does anything else. */
import { join } from 'node:path';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { getAppDataDir } from '../../lib/app-data-dir';
import { getLogger } from '../../lib/logger/registry';
import { getSetting } from '../../services/storage/settings';

let isOn = false;

export function isAgencyRecordingOn(): boolean {
  return isOn;
}

export function setAgencyRecording(on: boolean): void {
  isOn = on;
}

export function agencyRecordingsDir(): string {
  return join(getAppDataDir(), 'agency-recordings');
}

export function applyAgencyRecordingGateFromSettings(): void {
  try {
    isOn = (getSetting('recordAgencyReplies') ?? SETTINGS_DEFAULTS.recordAgencyReplies) === '1';
    if (isOn)
      getLogger('startup').info(`Agency reply recording is ON — recordings in ${agencyRecordingsDir()}`);
  } catch {
    // Without settings the switch stays as it is.
  }
}
