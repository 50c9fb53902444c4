/* Adobe Stock as a contributor meets it: the portal, its sign-in site and the SFTP server, over one list of files. */
import { readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { AGENCIES } from '../../../common/agencies/agencies';
import { startPortal } from '../portal';
import { type SftpStandIn, startSftpStandIn } from '../transfer/sftp';
import { addEntry, receive } from './entries';
import { humanCheckRoutes, rightPictures } from './human-check';
import { uploadPageRoutes } from './pages';
import { endSession, OTHER_SIGN_IN_SITE, PORTAL, type Route, SIGN_IN_SITE, signInRoutes } from './session';
import { type AdobeEntry, type AdobeState, newAdobeState, type Place } from './state';
import { verdictRoutes } from './verdicts';
import { writeRoutes } from './writes';

export type AdobeStandIn = Awaited<ReturnType<typeof startAdobeStandIn>>;

/**
 * The cause given to a rejection when the test names none.
 */
const QUALITY_ISSUES = 9;

export async function startAdobeStandIn() {
  const sftp = await startSftpStandIn();
  const collect = collectorOf(sftp);
  // Wraps a route so that stored deliveries are taken in before it answers. No timer or watcher is
  // involved: a file sent over SFTP becomes an entry at the next portal request or the next call
  // of `entries`.
  const collecting =
    (route: Route): Route =>
    (visit, state) => {
      collect(state);
      return route(visit, state);
    };
  const routes = {
    ...signInRoutes,
    ...uploadPageRoutes,
    ...writeRoutes,
    ...humanCheckRoutes,
    ...verdictRoutes,
  };
  const portal = await startPortal({
    hosts: [PORTAL, SIGN_IN_SITE, OTHER_SIGN_IN_SITE].map((site) => new URL(site).hostname),
    state: newAdobeState,
    routes: Object.fromEntries(Object.entries(routes).map(([name, route]) => [name, collecting(route)])),
  });
  // Taken out before `Object.assign` below puts new methods of the same names on this very object.
  // Calling `portal.reset()` from the new `reset` would call itself without end.
  const { reset, close } = portal;

  /** Where the files truly are, whatever the lists still show. Oldest first. */
  function entries(place?: Place): AdobeEntry[] {
    // Collects first, so a test that has only used SFTP sees its files without having to ask the
    // portal for a page.
    collect(portal.state);
    return portal.state.entries.filter((entry) => !place || entry.place === place);
  }

  // Finds a file in review by its id, as number or text, or by its name in composed Unicode form,
  // and writes the verdict into the entry itself. Where two entries share a name, the first one
  // found is decided. A file in any other place makes it throw, so a test can't approve what was
  // never submitted.
  function decide(file: string | number, verdict: Partial<AdobeEntry>): AdobeEntry {
    const isMeant = ({ id, originalName }: AdobeEntry) =>
      [`${id}`, originalName].includes(`${file}`.normalize());
    const entry = entries('review').find(isMeant);
    if (!entry) throw new Error(`${file} is not in review at the Adobe Stock stand-in.`);
    return Object.assign(entry, verdict);
  }

  return Object.assign(portal, {
    sftp,
    ports: { [AGENCIES.adobe.transferHost]: sftp.port, ...portal.ports },
    /** As Chrome would have saved it after a sign-in. */
    sessionCookie: () => ({
      name: 'session',
      value: portal.state.session,
      domain: '.adobe.com',
      path: '/',
      secure: true,
      httpOnly: true,
      session: true,
    }),
    endSession: () => endSession(portal.state),
    entries,
    names: (place: Place) => entries(place).map(({ originalName }) => originalName),
    /** A file that came there without Corvalo; pending, unless `fields` has a place. */
    add: (name: string, fields?: Partial<AdobeEntry>) => addEntry(portal.state, name, fields),
    // The name is built inside the callback, from `nextId` as it stands at that step: the first on
    // a new state is `other-1000000001.jpg`.
    addMany: (count: number, fields?: Partial<AdobeEntry>) =>
      Array.from({ length: count }, () => addEntry(portal.state, `other-${portal.state.nextId}.jpg`, fields)),
    approve: (file: string | number) => decide(file, { place: 'approved' }),
    reject: (file: string | number, cause = QUALITY_ISSUES) => decide(file, { place: 'rejected', cause }),
    /** `month` is YYYY-MM. */
    bookSale(month: string, dollars: number, downloads = 1) {
      portal.state.sales.push({ month, dollars, downloads });
    },
    rightPictures: () => rightPictures(portal.state),
    reset() {
      reset();
      sftp.dropConnections();
      // Emptied in place, because the collector keeps hold of this same array. The faults below
      // are likewise cleared key by key on the one object, and `store` gets an empty object back.
      sftp.journal.length = 0;
      for (const fault of Object.keys(sftp.faults)) Reflect.deleteProperty(sftp.faults, fault);
      sftp.faults.store = {};
      for (const name of readdirSync(sftp.root)) rmSync(join(sftp.root, name), { recursive: true });
    },
    close() {
      close();
      sftp.close();
    },
  });
}

/** Takes the files that have been stored since the last look, unless they were deleted or begun anew meanwhile. */
function collectorOf({ journal, root }: SftpStandIn) {
  // Remembers steps by identity and not by position, so emptying the journal on a reset does no
  // harm.
  const seen = new WeakSet<object>();
  return (state: AdobeState) => {
    // The steps are replayed in order, and what is left at the end is whole. Stored and then
    // removed leaves nothing; stored and then opened again waits for the next `stored`; stored
    // twice between two looks counts as one delivery.
    const whole = new Set<string>();
    for (const step of journal.filter((step) => !seen.has(step))) {
      seen.add(step);
      if (step.verb === 'stored') whole.add(step.arg);
      if (step.verb === 'OPEN' || step.verb === 'REMOVE') whole.delete(step.arg);
    }
    for (const path of whole) {
      // The delivered copy leaves the server's folder before the portal takes the file in under
      // its bare name. `force` lets a path that is already gone pass without an error.
      rmSync(join(root, path), { force: true });
      receive(state, basename(path));
    }
  };
}
