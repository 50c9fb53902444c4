import type { Stats } from 'node:fs';
import { chmod, chown, stat } from 'node:fs/promises';
import { renameWithRelease } from '../../lib/rename-with-release';

/**
 * Puts a result in the place of the file that it was made from, which was `original` then. Fails when that has been
 * moved or deleted since, for it must not come back; and when it has changed, for the change would be lost.
 */
export async function replaceOriginalFile(draft: string, filePath: string, original: Stats): Promise<void> {
  await copyPermissions(draft, original);
  const now = await stat(filePath);
  if (now.size !== original.size || now.mtimeMs !== original.mtimeMs) {
    throw Object.assign(new Error('Another program has changed the file meanwhile'), { code: 'EBUSY' });
  }
  await renameWithRelease(draft, filePath);
}

/** As far as it goes: memory cards and some shares have neither owners nor modes. */
export async function copyPermissions(draft: string, { uid, gid, mode }: Stats): Promise<void> {
  await chown(draft, uid, gid).catch(() => {});
  await chmod(draft, mode & 0o777).catch(() => {});
}
