/* Shutterstock as a contributor meets it: the portal, its sign-in site and the FTPS server, over one list of files. */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { AGENCIES } from '../../../common/agencies/agencies';
import { startPortal } from '../portal';
import { type FtpStandIn, startFtpStandIn } from '../transfer/ftp';
import { accountRoutes } from './account';
import { addAsset, receive, review } from './assets';
import { notSubmittedRoutes } from './not-submitted';
import {
  endSession,
  PORTAL,
  type Route,
  SESSION_COOKIE,
  SESSION_SECONDS,
  SIGN_IN_SITE,
  signInRoutes,
} from './session';
import { type Asset, newShutterstockState, type Place, portalNow, type ShutterstockState } from './state';
import { verdictRoutes } from './verdicts';
import { accept, writeRoutes } from './writes';

export type ShutterstockStandIn = Awaited<ReturnType<typeof startShutterstockStandIn>>;

const DAY_MS = 24 * 3600 * 1000;

export async function startShutterstockStandIn() {
  const ftp = await startFtpStandIn('explicit');
  const collect = collectorOf(ftp);
  const served =
    (route: Route): Route =>
    async (visit, state) => {
      collect(state);
      const reply = await route(visit, state);
      const date = new Date(portalNow(state)).toUTCString();
      return { ...reply, headers: { ...reply.headers, date, 'cache-control': 'no-store' } };
    };
  const routes = {
    ...signInRoutes(ftp.login),
    ...accountRoutes,
    ...notSubmittedRoutes,
    ...writeRoutes,
    ...verdictRoutes,
  };
  const portal = await startPortal({
    hosts: [PORTAL, SIGN_IN_SITE].map((site) => new URL(site).hostname),
    state: newShutterstockState,
    routes: Object.fromEntries(Object.entries(routes).map(([name, route]) => [name, served(route)])),
  });
  const { reset, close } = portal;

  /** Where the files truly are, whatever the lists show. Oldest first. */
  function assets(place?: Place): Asset[] {
    collect(portal.state);
    return portal.state.assets.filter((asset) => !place || asset.place === place);
  }

  /** A file that came there yesterday without Corvalo; not submitted, unless `fields` has a place. */
  function add(name: string, fields?: Partial<Asset>): Asset {
    collect(portal.state);
    const yesterday = portalNow(portal.state) - DAY_MS;
    return addAsset(portal.state, name, { uploadedAt: yesterday, updatedAt: yesterday, ...fields });
  }

  /** `file` is a name or a media id. */
  function decide(file: string, place: Place, reasons?: string[]): Asset {
    const isMeant = (asset: Asset) => [asset.mediaId, asset.originalFilename].includes(file.normalize());
    const asset = assets('pending').find(isMeant);
    if (!asset) throw new Error(`${file} is not in review at the Shutterstock stand-in.`);
    return review(portal.state, asset, place, reasons);
  }

  return Object.assign(portal, {
    ftp,
    ports: { [AGENCIES.shutterstock.transferHost]: ftp.port, ...portal.ports },
    /** As Chrome would have saved it after a sign-in. */
    sessionCookie: () => ({
      name: SESSION_COOKIE,
      value: portal.state.session,
      domain: new URL(PORTAL).hostname,
      path: '/',
      expires: Date.now() / 1000 + SESSION_SECONDS,
      secure: true,
      httpOnly: true,
      session: false,
    }),
    endSession: () => endSession(portal.state),
    assets,
    names: (place: Place) => assets(place).map(({ originalFilename }) => originalFilename),
    add,
    addMany: (count: number, fields?: Partial<Asset>) =>
      Array.from({ length: count }, () =>
        add(`other-${portal.state.nextId}.${fields?.type === 'video' ? 'mp4' : 'jpg'}`, fields),
      ),
    /** The contributor submits a card by hand. */
    submit(name: string) {
      const card = assets('not-submitted').find((asset) => asset.originalFilename === name.normalize());
      if (!card) throw new Error(`${name} has no card at the Shutterstock stand-in.`);
      accept(portal.state, card);
    },
    approve: (file: string, place: 'approved' | 'catalog' = 'approved') => decide(file, place),
    reject: (file: string, reasons?: string[]) => decide(file, 'rejected', reasons),
    /** The contributor deletes a file that is in review. */
    withdraw: (file: string) => decide(file, 'deleted'),
    /** `month` is YYYY-MM. */
    bookSale(month: string, dollars: number, downloads = 1) {
      portal.state.sales.push({ month, dollars, downloads });
    },
    reset() {
      reset();
      ftp.dropConnections();
      ftp.journal.length = 0;
      for (const fault of Object.keys(ftp.faults)) Reflect.deleteProperty(ftp.faults, fault);
      ftp.faults.store = {};
      for (const name of readdirSync(ftp.root)) rmSync(join(ftp.root, name), { recursive: true });
    },
    close() {
      close();
      ftp.close();
    },
  });
}

/** Takes what has been stored whole in the root since the last time. A file that was stored twice lands twice. */
function collectorOf({ journal, root }: FtpStandIn) {
  const seen = new WeakSet<object>();
  const storedAt = new WeakMap<object, number>();
  const push = journal.push.bind(journal);
  const pushWithTime: typeof push = (...steps) => {
    for (const step of steps) storedAt.set(step, Date.now());
    return push(...steps);
  };
  // Not to be seen by who compares the journal.
  Object.defineProperty(journal, 'push', { value: pushWithTime, writable: true });
  return (state: ShutterstockState) => {
    const stored = journal.filter((step) => step.verb === 'stored' && !seen.has(step));
    for (const step of stored) {
      seen.add(step);
      const name = step.arg.slice(1);
      if (name.includes('/')) continue;
      const path = join(root, name);
      const at = portalNow(state) - Date.now() + (storedAt.get(step) ?? Date.now());
      receive(state, name, at, () => (existsSync(path) ? readFileSync(path, 'utf8') : ''));
    }
    for (const { arg } of stored) rmSync(join(root, arg), { force: true });
  };
}
