import type { BrowserAgency } from '../../../common/agencies/browser';
import { errorText } from '../../lib/error-text';
import { getSetting } from '../../services/storage/settings';
import { logBrowser } from './log';
import { withProfileLock } from './profile-lock';
import { discardProfile, PROFILE_DIRS } from './profiles';

/** The settings that name an agency's account. Pond5 has none. */
const ACCOUNT_NAMES: ReadonlyMap<string, BrowserAgency> = new Map([
  ['adobestock_email', 'adobe'],
  ['shutterstock_user', 'shutterstock'],
  ['getty_esp_username', 'getty'],
  ['depositphotos_ftp_user', 'depositphotos'],
]);

/**
 * To be called before a setting is stored. A portal takes whoever is signed in, so a saved session of another account
 * would send the photos there. The flow that is under way keeps it to its end.
 */
export function forgetFormerAccount(key: string, value: string): void {
  const agency = ACCOUNT_NAMES.get(key);
  const former = getSetting(key);
  if (!agency || !former || comparable(former) === comparable(value)) return;
  const profile = PROFILE_DIRS[agency];
  discardProfile(profile);
  // Taking the lock deletes it, as soon as nobody works in it: some read the saved cookies without the lock.
  withProfileLock(profile, async () => {}, { agency, flow: 'login' }).catch((error) =>
    logBrowser(`The profile of the former account is not deleted yet: ${errorText(error)}`),
  );
}

function comparable(name: string): string {
  return name.trim().toLowerCase();
}
