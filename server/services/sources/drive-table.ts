import { normalizePath } from '../../../common/paths';

/*
 * Reads the operating system's own table of drives. Everything here is a plain function of the platform and
 * of what the system printed.
 */

export type DriveKind = 'network' | 'local' | 'unknown';

export interface MountEntry {
  mountPoint: string;
  fsType: string;
  options: string[];
}

/** On Windows the kind of each upper-case drive letter, on a Mac the list of mounts. */
export type DriveTable = ReadonlyMap<string, DriveKind> | readonly MountEntry[];

/** Asks for names and types only: a drive's label or size cannot be read without touching the drive. */
export const WINDOWS_DRIVE_LIST_COMMAND =
  "[IO.DriveInfo]::GetDrives() | ForEach-Object { '{0}|{1}' -f $_.Name, $_.DriveType }";

const WINDOWS_TYPES = new Map<string, DriveKind>([
  ['network', 'network'],
  ['fixed', 'local'],
  ['removable', 'local'],
  ['cdrom', 'local'],
  ['ram', 'local'],
]);

const NETWORK_FILE_SYSTEMS = new Set(['smbfs', 'afpfs', 'nfs', 'webdav', 'cifs', 'ftp']);

export function parseWindowsDriveList(stdout: string): Map<string, DriveKind> {
  const drives = new Map<string, DriveKind>();
  for (const line of stdout.split('\n')) {
    const [, letter, type] = /^([a-z]):\\?\|([a-z]+)$/i.exec(line.trim()) ?? [];
    if (letter && type) drives.set(letter.toUpperCase(), WINDOWS_TYPES.get(type.toLowerCase()) ?? 'unknown');
  }
  return drives;
}

/** Reads lines such as "//me@nas/photos on /Volumes/Photo Share (smbfs, nodev, nosuid)". */
export function parseMountTable(stdout: string): MountEntry[] {
  const entries: MountEntry[] = [];
  for (const line of stdout.split('\n')) {
    const [, mountPoint, list] = /^.+? on (\/.*) \(([^()]*)\)$/.exec(line.trim()) ?? [];
    const [fsType, ...options] = (list ?? '').split(',').map((part) => part.trim());
    if (mountPoint && fsType) entries.push({ mountPoint, fsType, options });
  }
  return entries;
}

function mountKind(entry: MountEntry): DriveKind {
  if (NETWORK_FILE_SYSTEMS.has(entry.fsType.toLowerCase())) return 'network';
  return entry.options.some((option) => option.toLowerCase() === 'local') ? 'local' : 'unknown';
}

/** Whether the table can tell the kind of this root at all. */
export function isPlaceableRoot(root: string, platform: NodeJS.Platform): boolean {
  if (platform === 'win32') return driveLetterOf(root) !== undefined;
  return platform === 'darwin' && root.startsWith('/');
}

export function kindOfRoot(root: string, platform: NodeJS.Platform, table?: DriveTable): DriveKind {
  if (platform === 'win32') {
    if (isSharePath(root)) return 'network';
    const letter = driveLetterOf(root);
    return (letter && table instanceof Map && table.get(letter)) || 'unknown';
  }
  if (platform === 'darwin' && root.startsWith('/') && Array.isArray(table)) return darwinKind(root, table);
  return 'unknown';
}

/** Whether the path's spelling alone says that it may lie on a share; the same on every platform. */
export function isNetworkStylePath(root: string): boolean {
  if (DEVICE_PREFIX.test(root)) return DEVICE_SHARE.test(root);
  return /^([\\/]{2}|\/volumes\/)/i.test(root);
}

const DEVICE_PREFIX = /^[\\/]{2}[?.][\\/]/;
const DEVICE_SHARE = /^[\\/]{2}[?.][\\/]unc[\\/]/i;

function isSharePath(root: string): boolean {
  return DEVICE_PREFIX.test(root) ? DEVICE_SHARE.test(root) : /^[\\/]{2}[^\\/]/.test(root);
}

function driveLetterOf(root: string): string | undefined {
  if (isSharePath(root)) return undefined;
  return /^([a-z]):/i.exec(root.replace(DEVICE_PREFIX, ''))?.[1]?.toUpperCase();
}

function darwinKind(root: string, table: readonly MountEntry[]): DriveKind {
  const path = mountForm(root);
  let best: { form: string; entry: MountEntry } | undefined;
  for (const entry of table) {
    const form = mountForm(entry.mountPoint);
    const covers = path === form || path.startsWith(form === '/' ? form : `${form}/`);
    if (covers && form.length > (best?.form.length ?? 0)) best = { form, entry };
  }
  if (!best) return 'unknown';
  // Without a mount of its own the volume is away; the system disk that holds /Volumes says nothing about it.
  const volume = /^\/volumes\/[^/]+/.exec(path)?.[0];
  if (volume && best.form.length < volume.length) return 'unknown';
  return mountKind(best.entry);
}

function mountForm(path: string): string {
  return path.normalize('NFC').toLowerCase().replace(/\/+/g, '/').replace(/\/$/, '') || '/';
}

/** Macs hand out names in decomposed form, so here, unlike in a path key, both forms are one root. */
export function driveRootKey(root: string): string {
  return normalizePath(root.normalize('NFC'));
}
