import type { ReleaseCreatorFields } from '../../../lib/releases/document/release-template';
import { type Settings, type SettingsMap, settingOrDefault } from '../../../lib/settings/settings';

/** The photographer, as every release prints them. In the order in which the settings are written. */
const CREATOR_SETTINGS = {
  name: 'releaseCreatorName',
  email: 'releaseCreatorEmail',
  signaturePath: 'releaseCreatorSignature',
  defaultShootCountry: 'releaseDefaultShootCountry',
  versionMarker: 'releaseVersionMarker',
} as const;

export type CreatorIdentity = Record<keyof typeof CREATOR_SETTINGS, string>;

const ENTRIES = Object.entries(CREATOR_SETTINGS) as [keyof CreatorIdentity, string][];

export function creatorIn(settings: SettingsMap): CreatorIdentity {
  const values = ENTRIES.map(([field, key]) => [field, settingOrDefault(settings, key)]);
  return Object.fromEntries(values);
}

export async function storeCreator(
  creator: CreatorIdentity,
  update: Settings['updateSetting'],
): Promise<void> {
  for (const [field, key] of ENTRIES) await update(key, creator[field]);
}

export function printedCreator(settings: SettingsMap): ReleaseCreatorFields {
  const { name, email, versionMarker, signaturePath } = creatorIn(settings);
  return { fullLegalName: name, email, versionMarker, signaturePath };
}
