import { DEFAULT_DEBUG_TAGS } from './log-domains';

/**
 * Every user setting with its default. All values are text, as they are stored. The order is the order in
 * which a new database is seeded. A reader takes the stored row and, only when there is none, the default
 * from here: an empty text that somebody stored is a value.
 *
 * Changing a default reaches new databases and absent rows only; to change what existing databases hold,
 * write a migration.
 */
export const SETTINGS_DEFAULTS = {
  remoteAccess: '0',
  remoteAuthEnabled: '0',
  remotePassword: '',
  remotePort: '',
  httpsEnabled: '1',
  theme: 'dark',
  themeCustomColor: '#0066ff',
  themeCustomStyle: 'minimal',
  thumbnailQuality: '75',
  previewSize: '2048',
  folderColor: '#004cff',
  commercialColor: '#004cff',
  editorialColor: '#db0f0f',
  aiGeneratedColor: '#ff70ec',
  illustrationColor: '#2bb14c',
  submission_dryrun: '0',
  submission_headless: '1',
  autoSanitizeFilenames: '0',
  adobeMaxFtpUpload: '8',
  adobeSftpIngestDelay: '30',
  adobeBrowserUpload: 'false',
  shutterstockMaxFtpUpload: '8',
  depositphotosMaxFtpUpload: '20',
  depositphotosPortalUpload: 'false',
  ftpDestMaxRuns: '3',
  gettyEarlyExitMin: '10',
  gettyMaxWaitMin: '60',
  gettyApiUpload: 'false',
  gettyKeywordSuggestions: 'false',
  approvalSkipPageDialog: 'false',
  autoSubmitExpired: 'true',
  scheduleAutoRunAi: 'true',
  language: 'en',
  importDuplicateAction: 'skip',
  defaultCopyright: '',
  defaultCreator: '',
  defaultCountry: '',
  editorialDateFormat: 'MMM D YYYY',
  csvExportAgencies: 'pond5',
  operateHiddenUntrackedAgencies: '',
  operateHiddenFtpDestinations: '',
  releaseCreatorName: '',
  releaseCreatorEmail: '',
  releaseCreatorSignature: '',
  releaseDefaultShootCountry: '',
  releaseVersionMarker: 'v2026.1',
  debugLogs: '1',
  debugLogVerbose: '0',
  debugLogTags: DEFAULT_DEBUG_TAGS,
  recordAgencyReplies: '0',
  aiKeywordsMin: '40',
  aiKeywordsMax: '50',
  readyMinKeywords: '20',
  videoMinSeconds: '5',
  videoMaxSeconds: '60',
  aiTitleWords: '12',
  aiDescriptionWords: '20',
  aiSplitKeywords: 'true',
  aiImageSize: '768',
  aiVideoSize: '2048',
  auto_manage_ollama: 'false',
  extractSeparateModel: 'false',
  simplePrompt: 'true',
  aiLocalPreset: '',
  gpsDetectionEnabled: 'true',
  gpsLocationZoom: '6',
  gpsKeywordsZoom: '18',
} satisfies Record<string, string>;

export type SettingKey = keyof typeof SETTINGS_DEFAULTS;

/** What stands in for a stored credential wherever it must not be shown. */
export const MASKED_SENTINEL = '••••••';

/** Not stored: the masked settings name here, with commas, the credentials that wait for their key. */
export const LOCKED_KEYS_ROW = 'lockedCredentials';

/** Of POST /api/settings/unlock: what is still locked. */
export interface UnlockAnswer {
  locked: string[];
}

const SENSITIVE_KEYS = [
  'adobestock_pass',
  'adobestock_sftp_pass',
  'shutterstock_pass',
  'getty_esp_password',
  'dreamstime_ftp_pass',
  'depositphotos_ftp_pass',
  'aiApiKey',
  'extractApiKey',
  'remotePassword',
  'ddns_token',
] as const;
export type SensitiveKey = (typeof SENSITIVE_KEYS)[number];

export const FTP_DESTINATIONS_KEY = 'ftpDestinations';
export const FTP_DEST_RETIRED_IDS_KEY = 'ftpDestRetiredIds';
export const FTP_DEST_PASSWORD_PREFIX = 'ftpDestPassword:';

/** The colon is part of each prefix: `aiApiKeyLegacyOwner` names a provider and is no secret. */
const SENSITIVE_KEY_PREFIXES: readonly string[] = ['aiApiKey:', 'extractApiKey:', FTP_DEST_PASSWORD_PREFIX];

export function isSensitiveKey(key: string): boolean {
  const keys: readonly string[] = SENSITIVE_KEYS;
  return keys.includes(key) || SENSITIVE_KEY_PREFIXES.some((prefix) => key.startsWith(prefix));
}

/** The preferences of the Getty account, while a run owes it its language. */
export const GETTY_LANGUAGE_RESTORE_KEY = 'getty.language_restore_pending';

/** Rows in which the server keeps notes for itself: they are never shown. */
export function isInternalKey(key: string): boolean {
  return (
    key.startsWith('folder-watcher.') || key.startsWith('unfinished.') || key === GETTY_LANGUAGE_RESTORE_KEY
  );
}

/** Rows that a plain settings write may not touch: the FTP destination store, for one, checks what it writes. */
export function isServerOwnedKey(key: string): boolean {
  return (
    isInternalKey(key) ||
    key === LOCKED_KEYS_ROW ||
    key === FTP_DESTINATIONS_KEY ||
    key === FTP_DEST_RETIRED_IDS_KEY ||
    key.startsWith(FTP_DEST_PASSWORD_PREFIX)
  );
}
