import type { SettingsMap } from '../settings/settings';

/** The settings that must hold a text before an agency counts as set up. */
export const AGENCY_CREDENTIAL_KEYS = {
  adobe: ['adobestock_sftp_user', 'adobestock_sftp_pass'],
  shutterstock: ['shutterstock_user', 'shutterstock_pass'],
  getty: ['getty_esp_username', 'getty_esp_password'],
  dreamstime: ['dreamstime_ftp_user', 'dreamstime_ftp_pass'],
  depositphotos: ['depositphotos_ftp_user', 'depositphotos_ftp_pass'],
} as const;

/** The mask of a stored secret counts as filled in. */
export function hasAgencyCredentials(
  agency: keyof typeof AGENCY_CREDENTIAL_KEYS,
  settings: SettingsMap,
): boolean {
  // For accounts without SFTP: the files go through the website.
  if (agency === 'adobe' && settings.adobeBrowserUpload === 'true') return true;
  return AGENCY_CREDENTIAL_KEYS[agency].every((key) => Boolean(settings[key]));
}
