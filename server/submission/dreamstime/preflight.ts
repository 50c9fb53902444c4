import { basename, posix, resolve } from 'node:path';
import { groupBy } from '../../../common/group-by';
import { pathKey } from '../../lib/path-key';
import { uploadsSince } from '../../services/status-controller/upload-records';
import { getDb } from '../../services/storage/database';
import { recentMoves } from '../../services/storage/moved-files';
import { closeQuietly, type FtpClientLike, type FtpConnect } from '../transfer/ftp/ftp-session';
import { ftpMessage } from '../transfer/transfer-error-kinds';
import { log } from './connection';
import { listingFailureMessage } from './failure-texts';
import { DIR_ORDER, listFolder, namesFor, removeIgnoringNotFound } from './folders';
import type { OpenTransfers } from './in-transit';

/** Dreamstime takes a file in within minutes. What was sent before this is no longer on its server. */
const STILL_WAITING_MS = 60 * 60_000;

interface TransferPlan {
  toSend: string[];
  /** A whole copy waits on the server. */
  inFlight: string[];
  /** Another file waits under this name. Dreamstime does not overwrite, and it is not ours to delete. */
  nameTaken: string[];
  /** A whole copy waits under the name that the file had then. */
  renamed: string[];
  /** Its transfer broke off and the server has nothing of it: it was taken in, or never came. */
  doubtful: string[];
}

/** The run's first contact, and so its login test: holds the local sizes against what waits on the server. */
export async function preflight(
  folder: string,
  sizes: ReadonlyMap<string, number>,
  connect: FtpConnect,
  transfers: OpenTransfers,
): Promise<({ ok: true } & TransferPlan) | { ok: false; error: string }> {
  const plan: TransferPlan = { toSend: [], inFlight: [], nameTaken: [], renamed: [], doubtful: [] };
  let client: FtpClientLike | undefined;
  try {
    const isAnothers = otherUploadsSeenFrom(folder, transfers);
    client = await connect();
    for (const dir of DIR_ORDER) {
      const names = namesFor(dir, sizes.keys());
      if (names.length === 0) continue;
      const ownNames = new Set(names.flatMap((name) => [name, transfers.of(name)?.name ?? name]));
      let listing = await listFolder(client, dir, ownNames);
      // A listing may be cut short. The upload would then be refused, and delete the other photo to try again.
      const first = listing.valid && listing.files;
      if (first && names.some((name) => isAnothers(name) && !first.has(name))) {
        listing = await listFolder(client, dir, ownNames);
        if (listing.valid) listing.files = new Map([...first, ...listing.files]);
      }
      if (!listing.valid) {
        return { ok: false, error: listingFailureMessage(listing.error || 'unreadable listing', dir) };
      }
      for (const name of names) {
        const open = transfers.of(name);
        const [sentAs, local] = [open?.name ?? name, open?.size ?? sizes.get(name) ?? 0];
        const remote = listing.files.get(sentAs);
        if (remote === undefined) (open ? plan.doubtful : plan.toSend).push(name);
        else if (remote === local) (sentAs === name ? plan.inFlight : plan.renamed).push(name);
        else if (remote > local || isAnothers(sentAs, name)) plan.nameTaken.push(name);
        else {
          await deleteTruncated(client, posix.join(dir, sentAs), remote, local);
          transfers.close(name);
          (sentAs !== name && listing.files.has(name) ? plan.nameTaken : plan.toSend).push(name);
        }
      }
    }
    return { ok: true, ...plan };
  } catch (error) {
    return { ok: false, error: listingFailureMessage(error) };
  } finally {
    closeQuietly(client);
  }
}

/** Tells whether a copy that waits under a name may be of another file than the folder's `name`. */
function otherUploadsSeenFrom(folder: string, transfers: OpenTransfers) {
  const recent = uploadsSince(getDb(), 'dreamstime', Date.now() - STILL_WAITING_MS);
  const sent = new Set(recent.map(pathKey));
  const renamed = recentMoves().filter(({ to }) => sent.has(pathKey(to)));
  const byName = new Map(groupBy(recent, (path) => basename(path)));
  const byOldName = new Map(groupBy(renamed, ({ from }) => basename(from)));
  return (sentAs: string, name = sentAs): boolean => {
    const own = pathKey(resolve(folder, name));
    if (byName.get(sentAs)?.some((path) => pathKey(path) !== own)) return true;
    // A transfer of its own began under this name only when no copy of an earlier namesake waited any more.
    if (sentAs === name && transfers.of(name)?.name === name) return false;
    return byOldName.get(sentAs)?.some(({ to }) => pathKey(to) !== own) === true;
  };
}

async function deleteTruncated(client: FtpClientLike, path: string, remote: number, local: number) {
  log().warn(`${path} is ${remote} bytes on Dreamstime, ${local} locally — deleting the truncated copy`);
  await removeIgnoringNotFound(client, path).catch((error) => {
    const name = posix.basename(path);
    log().warn(`could not delete ${name}: ${ftpMessage(error)} — the uploader retries with a delete`);
  });
}
