import { isVideoFile } from '../../services/sources/scanner';
import type { FtpClientLike } from '../transfer/ftp/ftp-session';
import { ftpMessage, isFtpNotFound } from '../transfer/transfer-error-kinds';

/* Dreamstime's two folders. Their listings are all it ever tells: a name that has left was taken in. */

export const DIR_ORDER = ['/video', '/'] as const;
export type TargetDir = (typeof DIR_ORDER)[number];

export function dreamstimeTargetDir(name: string): TargetDir | null {
  if (isVideoFile(name)) return '/video';
  return /.\.jpe?g$/i.test(name) ? '/' : null;
}

export function namesFor(dir: TargetDir, names: Iterable<string>): string[] {
  return [...names].filter((name) => dreamstimeTargetDir(name) === dir);
}

/** Sizes by name. */
type Listing = { valid: true; files: Map<string, number> } | { valid: false; error: string };

/**
 * Both folders always hold notices such as "! UPLOAD YOUR VIDEO FILES HERE !". A listing without one is a failed
 * read, never an empty folder. The run's own files are no notices, whatever they are called.
 */
export async function listFolder(
  client: FtpClientLike,
  dir: TargetDir,
  ownNames: ReadonlySet<string>,
): Promise<Listing> {
  try {
    const entries = await client.list(dir);
    const files = entries.filter(({ name }) => !name.startsWith('!') || ownNames.has(name));
    if (files.length === entries.length)
      return { valid: false, error: `no marker entries in the ${dir} listing` };
    return { valid: true, files: new Map(files.map(({ name, size }) => [name, size])) };
  } catch (error) {
    return { valid: false, error: ftpMessage(error) };
  }
}

/** For loops in which a listing that cannot be believed is a failure like any other. */
export async function filesIn(...asked: Parameters<typeof listFolder>): Promise<Map<string, number>> {
  const listing = await listFolder(...asked);
  if (!listing.valid) throw new Error(listing.error || `unreadable ${asked[1]} listing`);
  return listing.files;
}

/** Dreamstime may have taken the file first. */
export async function removeIgnoringNotFound(client: FtpClientLike, remotePath: string): Promise<void> {
  try {
    await client.remove(remotePath);
  } catch (error) {
    if (!isFtpNotFound(error)) throw error;
  }
}
