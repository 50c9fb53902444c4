import { getClientLogger } from '../client/client-log';
import { APP_VERSION } from './build-info';
import { desktopApi } from './desktop';
import { readStored, usePersistedChoice, writeStored } from './page-storage';
import { DOWNLOAD_HOST } from './vendor-links';

interface UpdateManifest {
  schemaVersion: 1;
  version: string;
  highlights: string[];
  /** Where there is no installer, this is the download address. */
  fullChangelog?: string;
}

export interface AvailableUpdate {
  version: string;
  highlights: string[];
  /** Empty where there is nothing to download. */
  downloadUrl: string;
  fullChangelog?: string;
}

/** The desktop shell fetches the feed, and only when the build knows one. */
export function canCheckForUpdates(): boolean {
  return desktopApi().fetchUpdateJson !== undefined;
}

export async function fetchUpdateManifest(): Promise<UpdateManifest | null> {
  try {
    return parseUpdateManifest(await desktopApi().fetchUpdateJson?.());
  } catch {
    return null;
  }
}

export function parseUpdateManifest(value: unknown): UpdateManifest | null {
  if (typeof value !== 'object' || value === null) return null;
  const { schemaVersion, version, highlights, fullChangelog } = value as Record<string, unknown>;
  if (schemaVersion !== 1) {
    return refuse(`unsupported schemaVersion=${String(schemaVersion)}; falling back silently`);
  }
  if (typeof version !== 'string' || !isCanonicalVersion(version)) {
    return refuse('update.json missing or non-canonical "version" — falling back');
  }
  if (!Array.isArray(highlights) || !highlights.every((line) => typeof line === 'string')) {
    return refuse('update.json missing or wrong-typed "highlights" — falling back');
  }
  return {
    schemaVersion,
    version,
    highlights,
    ...(typeof fullChangelog === 'string' && { fullChangelog }),
  };
}

function refuse(reason: string): null {
  getClientLogger('ui').info(reason, { op: 'update-check' });
  return null;
}

export function isCanonicalVersion(version: string): boolean {
  return /^\d+\.\d+\.\d+$/.test(version);
}

export function isNewerVersion(a: string, b: string): boolean {
  const theirs = b.split('.').map(Number);
  const difference = a
    .split('.')
    .map((part, at) => Number(part) - (theirs[at] ?? 0))
    .find((difference) => difference !== 0);
  return difference !== undefined && difference > 0;
}

/** Whether the feed offers something that this copy does not have. */
export function isUpdate({ version }: UpdateManifest): boolean {
  return !isCanonicalVersion(APP_VERSION) || isNewerVersion(version, APP_VERSION);
}

export function availableUpdate({ version, highlights, fullChangelog }: UpdateManifest): AvailableUpdate {
  const { platform, arch } = desktopApi();
  const downloadUrl = platformDownloadUrl(platform, arch, fullChangelog);
  return { version, highlights, downloadUrl, ...(fullChangelog !== undefined && { fullChangelog }) };
}

export function platformDownloadUrl(
  platform: string | undefined,
  arch: string | undefined,
  fullChangelog = '',
  host = DOWNLOAD_HOST,
): string {
  const installer = installerFor(platform, arch);
  return host && installer ? `${host}/latest/${installer}` : fullChangelog;
}

function installerFor(platform: string | undefined, arch: string | undefined): string | undefined {
  if (platform === 'win32') return 'CVO-Setup.exe';
  if (platform === 'darwin' && (arch === 'arm64' || arch === 'x64')) return `CVO-${arch}.dmg`;
  return undefined;
}

const AUTO_CHECK_KEY = 'cvo:auto_check_updates';
const SKIPPED_VERSION_KEY = 'cvo:dismissed_update_version';

export function isAutoUpdateCheckOn(): boolean {
  return readStored(AUTO_CHECK_KEY) !== 'false';
}

/** The switch of the check at start. Each browser has its own. */
export function useAutoUpdateCheck(): [isOn: boolean, setOn: (on: boolean) => void] {
  const [choice, choose] = usePersistedChoice(AUTO_CHECK_KEY, ['true', 'false'], 'true');
  return [choice === 'true', (on) => choose(on ? 'true' : 'false')];
}

/** The check at start stays silent for exactly this version. */
export function isSkippedVersion(version: string): boolean {
  return readStored(SKIPPED_VERSION_KEY) === version;
}

export function skipVersion(version: string): void {
  writeStored(SKIPPED_VERSION_KEY, version);
}
