/*
 * The releases that an agency holds for the contributor. They are read on the saved cookies, without browser and
 * lock, so that the picker never waits behind a submission.
 */
import type { ReleaseList, ReleaseListAgency, ReleaseListReply } from '../../../common/releases/portal-lists';
import { errorText } from '../../lib/error-text';
import { debugError } from '../../lib/logger/debug-log';
import { createFlights } from '../../lib/turns/one-flight';
import { readStoredReleaseList, writeStoredReleaseList } from '../../services/releases/release-list-store';
import type { Agency } from '../core/agency';
import { LOG_TAGS } from '../core/run-log';

const reads = createFlights<ReleaseListReply>();

export function savedReleaseList(id: ReleaseListAgency): ReleaseList | undefined {
  try {
    return readStoredReleaseList(id);
  } catch (error) {
    debugError(LOG_TAGS[id], `Saved ${id} release list unreadable, reading it live: ${errorText(error)}`);
    return undefined;
  }
}

/** Those who ask together share one read. Never throws, and a failure leaves the saved list as it is. */
export function liveRead(id: ReleaseListAgency, load: () => Promise<Agency>): Promise<ReleaseListReply> {
  return reads.join(id, async () => {
    try {
      const reply = await readPortal(id, await load());
      if ('releases' in reply) save(id, reply);
      return reply;
    } catch (error) {
      debugError(LOG_TAGS[id], `Releases list error: ${errorText(error)}`);
      return { error: errorText(error), reason: 'read' };
    }
  });
}

async function readPortal(id: ReleaseListAgency, agency: Agency): Promise<ReleaseListReply> {
  const reader = agency.releaseList;
  if (!reader) throw new Error(`There is no way to read the releases of ${id}`);
  let read = await reader.read();
  if (read.status === 'auth-failed' && (await relogin(id, agency))) read = await reader.read();
  if (read.status === 'ok') return { releases: read.releases, fetchedAt: Date.now() };
  const reason = read.status === 'auth-failed' ? 'auth' : 'read';
  return { error: reader.failures[reason], reason };
}

/** In a hidden browser: reading a list never opens a window at the user. */
async function relogin(id: ReleaseListAgency, agency: Agency): Promise<boolean> {
  const targetUrl = agency.releaseList?.reloginUrl;
  const rules = targetUrl && agency.signInRules?.(targetUrl);
  if (!rules) return false;
  const [{ withPortal }, { signIn }] = await Promise.all([
    import('../browser/session'),
    import('../browser/sign-in'),
  ]);
  const { outcome } = await withPortal({ agency: id, flow: 'list-releases' }, (session) =>
    signIn(session, rules, { allowWindow: false }),
  );
  return outcome === 'signed-in';
}

function save(id: ReleaseListAgency, { releases, fetchedAt }: ReleaseList): void {
  try {
    writeStoredReleaseList(id, releases, fetchedAt);
  } catch (error) {
    debugError(LOG_TAGS[id], `Could not save the ${id} release list: ${errorText(error)}`);
  }
}
