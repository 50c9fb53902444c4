import type { AgencyId, TrackedAgency } from '../../../common/agencies/agencies';
import type { SensitiveKey } from '../../../common/settings-defaults';
import { unlockCredentials } from '../settings/credentials';
import type { SettingsMap } from '../settings/settings';

/** The settings that must hold a text before an agency counts as set up. */
export const AGENCY_CREDENTIAL_KEYS = {
  adobe: ['adobestock_sftp_user', 'adobestock_sftp_pass'],
  shutterstock: ['shutterstock_user', 'shutterstock_pass'],
  getty: ['getty_esp_username', 'getty_esp_password'],
  dreamstime: ['dreamstime_ftp_user', 'dreamstime_ftp_pass'],
  depositphotos: ['depositphotos_ftp_user', 'depositphotos_ftp_pass'],
} as const satisfies Partial<Record<AgencyId, readonly [name: string, password: SensitiveKey]>>;

/** None for an agency at which the user signs in by hand. */
export function credentialsOf(agency: AgencyId): readonly string[] {
  const keys: Partial<Record<AgencyId, readonly string[]>> = AGENCY_CREDENTIAL_KEYS;
  return keys[agency] ?? [];
}

/** Those that sending files needs. */
export function credentialsToSend(
  agency: keyof typeof AGENCY_CREDENTIAL_KEYS,
  settings: SettingsMap,
): readonly string[] {
  // For accounts without SFTP: the files go through the website.
  if (agency === 'adobe' && settings.adobeBrowserUpload === 'true') return [];
  return AGENCY_CREDENTIAL_KEYS[agency];
}

/** The mask of a stored secret counts as filled in. */
export function hasAgencyCredentials(
  agency: keyof typeof AGENCY_CREDENTIAL_KEYS,
  settings: SettingsMap,
): boolean {
  return credentialsToSend(agency, settings).every((key) => Boolean(settings[key]));
}

const PORTAL_PASSWORDS: Record<TrackedAgency, SensitiveKey> = {
  adobe: 'adobestock_pass',
  shutterstock: 'shutterstock_pass',
  getty: 'getty_esp_password',
};

/** Before the user's look at a portal. Where its password stays locked, they are asked to sign in by hand. */
export async function unlockPortals(agencies: readonly TrackedAgency[]): Promise<void> {
  await unlockCredentials(agencies.map((agency) => PORTAL_PASSWORDS[agency]));
}
