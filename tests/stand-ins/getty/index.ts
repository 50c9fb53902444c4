/* Getty as a contributor meets it: the portal, its upload bucket and the site of the statements. */
import { startPortal } from '../portal';
import { BUCKET_HOST, bucketRoutes } from './bucket';
import { addBatch, addContribution, deleteBatch } from './contributions';
import { pageRoutes } from './pages';
import { readRoutes } from './reads';
import {
  COOKIE_DOMAIN,
  endSession,
  findBatch,
  PORTAL,
  type Route,
  SESSION_COOKIE,
  sessionRoutes,
} from './session';
import { type Contribution, newGettyState, type Place, type Review, type SubmissionType } from './state';
import { ACCOUNT_SITE, statementRoutes } from './statements';
import { templateRoutes } from './templates';
import { writeRoutes } from './writes';

export type GettyStandIn = Awaited<ReturnType<typeof startGettyStandIn>>;

const PLACE_AFTER = { approved: 'approved', rejected: 'rejected', revise: 'revisable' } as const;

const served =
  (route: Route): Route =>
  async (visit, state) => {
    if (state.plays.neverAnswers) return new Promise(() => {});
    const reply = await route(visit, state);
    return { ...reply, headers: { ...reply.headers, 'cache-control': 'no-store' } };
  };

export async function startGettyStandIn() {
  const routes = {
    ...sessionRoutes,
    ...pageRoutes,
    ...readRoutes,
    ...writeRoutes,
    ...templateRoutes,
    ...bucketRoutes(),
    ...statementRoutes,
  };
  const portal = await startPortal({
    hosts: [new URL(PORTAL).hostname, new URL(ACCOUNT_SITE).hostname, BUCKET_HOST],
    state: newGettyState,
    routes: Object.fromEntries(Object.entries(routes).map(([name, route]) => [name, served(route)])),
  });

  /** Where the files truly are, whatever the pages show. Oldest first. */
  const contributions = (place?: Place): Contribution[] =>
    portal.state.contributions.filter((contribution) => !place || contribution.place === place);

  /** `file` is a name or a file id. Each review is later than the one before; "cleared" decides nothing. */
  function review(file: string, status: Review['status'], reasons: string[] = []): Contribution {
    const { state } = portal;
    const contribution = contributions().findLast(
      ({ name, masterId, place }) =>
        [name, `${masterId}`].includes(file) && !['pending', 'deleted'].includes(place),
    );
    if (!contribution) throw new Error(`${file} was not submitted to the Getty stand-in.`);
    const { id: contributionId, batchId } = contribution;
    const updatedAt = Math.max(Date.now(), (state.reviews.at(-1)?.updatedAt ?? 0) + 1);
    state.reviews.push({ id: state.nextId++, batchId, contributionId, status, reasons, updatedAt });
    if (status !== 'cleared') contribution.place = PLACE_AFTER[status];
    return contribution;
  }

  return Object.assign(portal, {
    bucketHost: BUCKET_HOST,
    /** As Chrome would have saved it after a sign-in. */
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
    /** On the newest sign-in page: call it once the window is there. */
    signInByHand() {
      const { account, plays } = portal.state;
      portal.user.type('#new_session_username', account.username);
      portal.user.type('#new_session_password', account.password);
      if (plays.humanCheck) portal.user.click('#human');
      portal.user.click('#sign_in');
    },
    contributions,
    names: (place: Place) => contributions(place).map(({ name }) => name),
    /** A batch that came there without Corvalo; its files await review, unless `given` has a place. */
    addBatch(names: string[], given?: Partial<Contribution>, type: SubmissionType = 'istock_creative_still') {
      const batch = addBatch(portal.state, 'By hand', type);
      const files = names.map((name) =>
        addContribution(portal.state, batch, name, {
          place: 'review',
          file: { size: 1, via: 'page' },
          ...given,
        }),
      );
      return { id: batch.id, files };
    },
    /** The contributor deletes a batch. */
    withdraw(batchId: number | string) {
      const batch = findBatch(portal.state, `${batchId}`);
      if (!batch) throw new Error(`The Getty stand-in has no batch ${batchId}.`);
      deleteBatch(portal.state, batch);
    },
    review,
    approve: (file: string) => review(file, 'approved'),
    reject: (file: string, reasons = ['Focus']) => review(file, 'rejected', reasons),
    /** `month` is YYYY-MM. Publishes its statement; with 0 dollars one without a payout. */
    bookSale(month: string, dollars: number) {
      portal.state.statements[month] = (portal.state.statements[month] ?? 0) + dollars;
    },
  });
}
