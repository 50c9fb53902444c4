/* Depositphotos as a contributor meets it: the website, its upload endpoint and the FTP server, over one list. */
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { AGENCIES } from '../../../common/agencies/agencies';
import { startPortal } from '../portal';
import { startFtpStandIn } from '../transfer/ftp';
import { batchImportRoutes } from './batch-import';
import { COOKIE_DOMAIN, endSession, loginRoutes, SESSION_COOKIE, WEBSITE } from './session';
import { addItem, type Item, newDepositphotosState } from './state';
import { takeFromFtp, UPLOAD_HOST, unfinishedRoutes } from './unfinished';

export type DepositphotosStandIn = Awaited<ReturnType<typeof startDepositphotosStandIn>>;

export async function startDepositphotosStandIn() {
  const ftp = await startFtpStandIn('plain');
  const portal = await startPortal({
    hosts: [new URL(WEBSITE).hostname, UPLOAD_HOST],
    state: newDepositphotosState,
    routes: { ...loginRoutes, ...unfinishedRoutes, ...batchImportRoutes() },
  });
  const playNoFaults = () => {
    Object.assign(ftp.faults, { maxSessions: 40, refuseLogin: false, reply: undefined });
    for (const name of Object.keys(ftp.faults.store)) delete ftp.faults.store[name];
  };
  playNoFaults();
  takeFromFtp(ftp, () => portal.state);
  const { close, reset } = portal;

  /** An item that came there without Corvalo. */
  const add = (name: string, given?: Partial<Item>) =>
    addItem(portal.state, name, { hiddenReads: 0, ...given });

  return Object.assign(portal, {
    ftp,
    uploadHost: UPLOAD_HOST,
    ports: { [AGENCIES.depositphotos.transferHost]: ftp.port, ...portal.ports },
    /** As Chrome would have saved it after a login. */
    sessionCookie: () => ({
      name: SESSION_COOKIE,
      value: portal.state.session,
      domain: COOKIE_DOMAIN,
      path: '/',
      secure: true,
      httpOnly: true,
      session: true,
    }),
    endSession: () => endSession(portal.state),
    /** Of Unfinished, oldest first. */
    names: () => portal.state.items.map(({ name }) => name),
    item: (name: string) => portal.state.items.findLast((item) => item.name === name),
    add,
    addMany: (count: number, type: Item['type'] = 'image') =>
      Array.from({ length: count }, () =>
        add(`other-${portal.state.nextId}.${type === 'video' ? 'mp4' : 'jpg'}`),
      ),
    /** A whole file that an earlier run left in the FTP root, where so many listings will show it. */
    leaveInFtp(name: string, bytes: Buffer, listings = 2) {
      writeFileSync(join(ftp.root, name), bytes);
      portal.state.inFtp.set(name, listings);
    },
    reset() {
      reset();
      playNoFaults();
      ftp.journal.length = 0;
      for (const name of readdirSync(ftp.root)) rmSync(join(ftp.root, name), { recursive: true });
    },
    close() {
      close();
      ftp.close();
    },
  });
}
