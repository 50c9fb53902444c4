import { AGENCIES } from '../../../../common/agencies/agencies';
import { isRecord } from '../../../../common/json';
import type { ShutterstockRelease } from '../../../../common/releases/portal-lists';
import { textOf } from '../../../lib/http/request-values';
import { loadCookieString } from '../../browser/cookies';
import { type ListPage, readList } from '../../browser/list-read';
import { requestFromServer, SERVER_USER_AGENT } from '../../browser/portal-request';
import { PROFILE_DIRS } from '../../browser/profiles';
import {
  RELEASE_READ_TIMEOUT_MS,
  type ReleaseListReader,
  type ReleasesRead,
} from '../../core/release-list-reader';
import { PORTAL_URLS } from '../portal/urls';

/** Always sent: without it the portal gives 25 and does not say so. */
const RELEASES_PAGE_SIZE = 100;
const MAX_RELEASE_PAGES = 20;
const SESSION = { profile: PROFILE_DIRS.shutterstock, cookieDomain: AGENCIES.shutterstock.cookieDomains[0] };

/** No re-login: every sign-in here needs the user at a window. */
export const shutterstockReleaseList: ReleaseListReader = {
  read: readShutterstockReleases,
  failures: {
    auth: 'Shutterstock session expired — please log in again',
    read: 'Could not read your Shutterstock releases',
  },
};

async function readShutterstockReleases(): Promise<ReleasesRead<ShutterstockRelease>> {
  if (!loadCookieString(SESSION.profile, SESSION.cookieDomain)) return { status: 'auth-failed' };
  const list = await readList({ readPage, maxPages: MAX_RELEASE_PAGES });
  if (!list.complete && list.cause !== 'too-many-pages') {
    return { status: list.error instanceof SessionLost ? 'auth-failed' : 'read-failed' };
  }
  return { status: 'ok', releases: filterSelectable(list.items) };
}

interface ReleaseRow extends ShutterstockRelease {
  visible: string;
  type: string;
}

class SessionLost extends Error {}

async function readPage(number: number): Promise<ListPage<ReleaseRow>> {
  const { status, headers, text } = await requestFromServer(SESSION, {
    url: buildReleasesUrl(number, RELEASES_PAGE_SIZE),
    headers: { 'user-agent': SERVER_USER_AGENT, accept: 'application/json', referer: PORTAL_URLS.releases },
    timeoutMs: RELEASE_READ_TIMEOUT_MS,
  });
  if (status === 401) throw new SessionLost();
  // From here a 403 is more likely throttling or a firewall than a lost session.
  if (status < 200 || status >= 300) throw new Error(`HTTP ${status}`);
  // A sign-in page in place of the list.
  if (!headers['content-type']?.toLowerCase().includes('json')) throw new SessionLost();
  const body: unknown = JSON.parse(text);
  return { items: mapReleaseRows(body), isLast: dataOf(body).length < RELEASES_PAGE_SIZE };
}

/** The portal silently ignores any value of `visible` but "true". */
function buildReleasesUrl(page: number, perPage: number): string {
  return `${PORTAL_URLS.portal}/api/next/media/releases?visible=true&page=${page}&perPage=${perPage}`;
}

function mapReleaseRows(body: unknown): ReleaseRow[] {
  return dataOf(body)
    .filter(isRecord)
    .map((row) => ({
      id: textOf(row.id),
      name: textOf(row.name),
      addedDate: textOf(row.addedDate),
      visible: textOf(row.visible),
      type: textOf(row.type),
    }))
    .filter(({ id, name }) => id !== '' && name !== '');
}

function filterSelectable(rows: readonly ReleaseRow[]): ShutterstockRelease[] {
  return rows
    .filter(({ visible, type }) => visible === '1' && type === 'model')
    .map(({ id, name, addedDate }) => ({ id, name, addedDate }));
}

function dataOf(body: unknown): unknown[] {
  return isRecord(body) && Array.isArray(body.data) ? body.data : [];
}
