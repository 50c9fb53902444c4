import { existsSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { basename, join, win32 } from 'node:path';
import type { BrowserAgency } from '../../../common/agencies/browser';
import { getAppDataDir } from '../../lib/app-data-dir';

/** The Chrome profile of each agency. Only the last component of a name counts. */
export const PROFILE_DIRS = {
  adobe: 'server/submission/.profile_as',
  shutterstock: 'server/submission/.profile_ss',
  getty: 'server/submission/.profile_getty',
  depositphotos: 'server/submission/.profile_depositphotos',
  pond5: 'server/submission/.profile_pond5',
} as const satisfies Record<BrowserAgency, string>;

/** The profile's folder in the data folder. Creates nothing. */
export function resolveProfileDir(profile: string): string {
  // The rules of Windows know both separators.
  return join(getAppDataDir(), win32.basename(profile));
}

/**
 * The next flow begins without this profile, also when Corvalo was closed before. Creates nothing but a mark beside it,
 * so whoever works in it goes on.
 */
export function discardProfile(profile: string): void {
  writeFileSync(discardMark(profile), '');
}

/** Then whoever still works in it is signed in as the former account. */
export function isDiscarded(profile: string): boolean {
  return existsSync(discardMark(profile));
}

/** Hold the profile's lock. Fails while a file of it cannot be deleted: it would still be signed in. */
export async function deleteIfDiscarded(profile: string): Promise<void> {
  if (!isDiscarded(profile)) return;
  await rm(resolveProfileDir(profile), { recursive: true, force: true, maxRetries: 5 });
  await rm(discardMark(profile), { force: true });
}

function discardMark(profile: string): string {
  return `${resolveProfileDir(profile)}.discarded`;
}

const SINGLETON_FILES = ['SingletonLock', 'SingletonSocket', 'SingletonCookie', 'lockfile'];

/**
 * Deletes what a killed Chrome left behind and what would keep the next from starting. It cannot tell those from
 * the locks of a living Chrome: hold the profile's lock. Never fails.
 */
export async function cleanupProfile(folder: string): Promise<void> {
  // The profile of Corvalo's own window lies in the data folder too, and is always in use.
  if (!basename(folder).toLowerCase().startsWith('.profile')) return;
  await Promise.all([
    ...SINGLETON_FILES.map((name) => remove(join(folder, name))),
    removeLockFiles(folder),
    remove(join(folder, 'Crashpad', 'pending'), true),
  ]);
}

async function removeLockFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    if (entry.isDirectory()) await removeLockFiles(join(folder, entry.name));
    else if (entry.name === 'LOCK') await remove(join(folder, entry.name));
  }
}

function remove(path: string, recursive = false): Promise<void> {
  return rm(path, { force: true, recursive }).catch(() => {});
}
