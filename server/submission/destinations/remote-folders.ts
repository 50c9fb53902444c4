import { posix } from 'node:path';
import type { RemoteBrowseResult } from '../../../common/agencies/deliveries/destinations';
import type { FtpClientLike } from '../transfer/ftp/ftp-session';
import type { SftpConnection } from '../transfer/sftp/sftp-session';
import {
  ftpMessage,
  isFileNotFoundError,
  isFtpNotFound,
  isServerRefusal,
} from '../transfer/transfer-error-kinds';

/** What the folder browser needs of a connection. */
export interface RemoteFolderSource {
  /** Rejects only when the connection fails. */
  list(folder: string): Promise<RemoteFolderListing>;
  loginFolder(): Promise<string>;
}

export type RemoteFolderListing =
  { ok: true; folders: string[] } | { ok: false; reason: 'not-found' | 'unreadable'; reply: string };

export class RemoteListFailedError extends Error {
  override name = 'RemoteListFailedError';
  readonly code = 'list-failed';
  constructor(path: string, reply: string) {
    super(`Could not open ${path} — ${reply}`);
  }
}

/** FTP has one reply code for a folder that is missing and one that is forbidden. */
const PERMISSION_REPLY = /permission|denied|not allowed|forbidden|access|not authori[sz]ed/i;
const SFTP_NOT_FOUND_REPLY = 'No such file or directory';

/**
 * The subfolders of the folder asked for, else of the last one used, else of the login folder. When that cannot
 * be listed the nearest above it is, unless the user chose this very folder and may not read it.
 */
export async function browseRemoteFolders(
  source: RemoteFolderSource,
  { path, lastFolder }: { path?: string; lastFolder?: string },
): Promise<RemoteBrowseResult> {
  const start = normalizeRemotePath(path || lastFolder || (await source.loginFolder()));
  const first = await source.list(start);
  if (first.ok) return { path: start, folders: first.folders };
  if (first.reason === 'unreadable' && path) throw new RemoteListFailedError(start, first.reply);

  let { reply } = first;
  const note = first.reason === 'not-found' ? { missing: start } : { unreadable: { path: start, reply } };
  for (let folder = start; folder !== '/'; ) {
    folder = posix.dirname(folder);
    const listing = await source.list(folder);
    if (listing.ok) return { path: folder, folders: listing.folders, ...note };
    reply = listing.reply;
  }
  throw new RemoteListFailedError('/', reply);
}

export function ftpFolderSource(client: FtpClientLike): RemoteFolderSource {
  return {
    loginFolder: () => client.pwd(),
    async list(folder) {
      try {
        // Some servers answer the listing of a missing path as an empty one, or split a name at its spaces.
        await client.cd(folder);
        const entries = await client.list();
        return listed(entries.filter((entry) => entry.isDirectory).map((entry) => entry.name));
      } catch (error) {
        if (!isServerRefusal(error)) throw error;
        const reply = ftpMessage(error);
        const isMissing = isFtpNotFound(error) && !PERMISSION_REPLY.test(reply);
        return { ok: false, reason: isMissing ? 'not-found' : 'unreadable', reply };
      }
    },
  };
}

export function sftpFolderSource(sftp: SftpConnection): RemoteFolderSource {
  const missing = { ok: false, reason: 'not-found', reply: SFTP_NOT_FOUND_REPLY } as const;
  return {
    loginFolder: () => sftp.realPath('.'),
    async list(folder) {
      try {
        if (!(await sftp.stat(folder)).isDirectory()) return missing;
        const entries = await sftp.list(folder);
        return listed(entries.filter(({ attrs }) => attrs.isDirectory()).map((entry) => entry.filename));
      } catch (error) {
        if (!isServerRefusal(error)) throw error;
        if (isFileNotFoundError(error)) return missing;
        return { ok: false, reason: 'unreadable', reply: ftpMessage(error).trim() };
      }
    },
  };
}

function listed(names: string[]): RemoteFolderListing {
  const { compare } = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true });
  return { ok: true, folders: names.filter((name) => name !== '' && !name.startsWith('.')).sort(compare) };
}

function normalizeRemotePath(path: string): string {
  return posix.resolve('/', path);
}
