import { mkdirSync, rmSync } from 'node:fs';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ReleaseList, ReleaseListAgency } from '../../../common/releases/portal-lists';
import { releaseListRoutes } from '../../../server/routes/releases/release-lists';
import { closeDatabase, getDb } from '../../../server/services/storage/database';
import { adobe } from '../../../server/submission/adobe';
import { type SavedCookie, writeSavedCookies } from '../../../server/submission/browser/cookies';
import { isLoginPage } from '../../../server/submission/browser/login-page';
import { PROFILE_DIRS, resolveProfileDir } from '../../../server/submission/browser/profiles';
import { liveRead } from '../../../server/submission/checks/release-lists';
import type { Agency } from '../../../server/submission/core/agency';
import { openMemoryDatabase } from '../../memory-database';
import { serveRoutes } from '../../serve-routes';
import { prepareChrome, trustStandInsHere } from '../../stand-ins/chrome';
import { type Fault, startPortal } from '../../stand-ins/portal';
import { json, page, redirect } from '../../stand-ins/portal-replies';

const ADOBE = 'GET /en/uploads/releases';
const SHUTTERSTOCK = 'GET /api/next/media/releases';

const contentReleases = [
  { id: 1, title: '陳', creationDate: 5, isArchived: false, releaseState: 10 },
  { id: 2, title: 'Undecoded', releaseState: 2 },
  { id: 3, title: 'Hidden', isArchived: true, releaseState: 2 },
  { id: 4, title: 'Rejected', isArchived: false, releaseState: 3 },
  { id: '5', title: 'No number' },
];
const context = encodeURIComponent(JSON.stringify({ reduxState: { contentReleases } }));
const rows = Array.from({ length: 250 }, (_, id) => ({
  id: `${id}`,
  name: 'Ann',
  visible: id === 1 ? '0' : '1',
  type: id === 2 ? 'property' : 'model',
}));

const portal = await startPortal({
  hosts: ['*.adobe.com', 'submit.shutterstock.com'],
  state: () => ({ renews: true }),
  routes: {
    [ADOBE]: ({ cookies }) =>
      cookies.session === 'good'
        ? page(`<script>window.__react_context__ = "${context}"</script>`)
        : redirect('/login'),
    // Only a browser is let in again.
    'GET /login': ({ headers }, { renews }) =>
      renews && headers['sec-fetch-dest']
        ? redirect('/en/uploads/releases', 'session=good; Domain=adobe.com; Path=/; Secure')
        : page('Sign in'),
    [SHUTTERSTOCK]: ({ query, cookies }) => {
      const size = Number(query.perPage ?? 25);
      const end = Number(query.page) * size;
      return json({ data: rows.slice(end - size, end) }, cookies.session === 'good' ? 200 : 401);
    },
  },
});
const chrome = await prepareChrome(portal.ports, { isLean: true });
const { ask, send } = serveRoutes(releaseListRoutes);
const get = (agency: string) => ask('GET', `/api/microstock/${agency}/releases`);
const refresh = (agency: string) => ask('POST', `/api/microstock/${agency}/releases/refresh`);

async function saveSession(agency: ReleaseListAgency, value: string) {
  mkdirSync(resolveProfileDir(PROFILE_DIRS[agency]), { recursive: true });
  const cookie = { name: 'session', value, domain: `.${agency}.com`, path: '/', secure: true, session: true };
  await writeSavedCookies(PROFILE_DIRS[agency], [cookie as SavedCookie]);
}

beforeAll(async () => {
  Object.assign(process.env, chrome.environment);
  await trustStandInsHere();
});
afterAll(() => {
  portal.close();
  chrome.close();
});
beforeEach(async () => {
  openMemoryDatabase();
  portal.reset();
  chrome.reset();
  await saveSession('adobe', 'good');
  await saveSession('shutterstock', 'good');
});
afterEach(closeDatabase);

test('reads Adobe once, and again only when the saved list is damaged', async () => {
  const first = await get('adobe');
  expect((first[1] as ReleaseList).releases).toEqual([
    { id: 1, title: '陳', creationDate: 5, releaseState: 10, recognised: true },
    { id: 2, title: 'Undecoded', creationDate: 0, releaseState: 2, recognised: false },
  ]);
  expect([await get('adobe'), portal.requests(ADOBE).length]).toEqual([first, 1]);
  getDb().exec("UPDATE portal_release_lists SET releases = '{}'");
  const again = await send('GET', '/api/microstock/adobe/releases');
  expect([again.headers.get('cache-control'), portal.requests(ADOBE).length]).toEqual(['no-store', 2]);
});

test('walks the pages of Shutterstock, also past one that was filtered', async () => {
  expect(((await get('shutterstock'))[1] as ReleaseList).releases).toHaveLength(248);
  expect(portal.requests().map(({ query }) => query.page)).toEqual(['1', '2', '3']);
});

test.each<[ReleaseListAgency, Fault, string]>([
  ['shutterstock', { reply: json({}, 401) }, 'auth'],
  ['shutterstock', { reply: page('Sign in') }, 'auth'],
  ['shutterstock', { reply: json({}, 403) }, 'read'],
  ['shutterstock', { reply: 'drop', after: 2 }, 'read'],
  ['adobe', { reply: page('Another shape') }, 'read'],
  ['adobe', { reply: json({}, 500) }, 'read'],
])('a failed read keeps the saved list of %s (%#)', async (agency, fault, reason) => {
  const saved = await get(agency);
  portal.faults[agency === 'adobe' ? ADOBE : SHUTTERSTOCK] = fault;
  expect(await refresh(agency)).toEqual([502, { reason, error: expect.any(String) }]);
  expect([await get(agency), chrome.modes()]).toEqual([saved, []]);
});

test('sends nothing for a profile that never signed in', async () => {
  rmSync(resolveProfileDir(PROFILE_DIRS.shutterstock), { recursive: true });
  expect([await get('shutterstock'), portal.requests()]).toMatchObject([[502, { reason: 'auth' }], []]);
});

test.each([
  [true, { releases: [{ id: 1 }, { id: 2 }] }],
  [false, { reason: 'auth', error: 'Adobe session expired and re-login failed' }],
])('two who ask share one hidden re-login (renewed: %s)', async (renews, reply) => {
  const verdictAt = (url: string) => (isLoginPage(url) ? 'signed-out' : 'signed-in');
  const agency: Agency = {
    ...adobe,
    signInRules: (targetUrl = '') => ({
      check: (session) => session.page.goto(targetUrl).then(() => verdictAt(session.page.url())),
      watch: () => (shown) => verdictAt(shown.url()),
      pollMs: 100,
      waitMs: 1000,
      carriesCookies: false,
      afterwards: 'stay-visible',
    }),
  };
  portal.state.renews = renews;
  await saveSession('adobe', 'lapsed');
  const read = () => liveRead('adobe', async () => agency);
  expect(await Promise.all([read(), read()])).toMatchObject([reply, reply]);
  expect([chrome.modes(), chrome.running()]).toEqual([['headless'], []]);
});
