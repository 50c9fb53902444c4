import { AGENCIES } from '../../../../common/agencies/agencies';
import type { AdobeRelease } from '../../../../common/releases/portal-lists';
import { loadCookieString } from '../../browser/cookies';
import { isLoginPage } from '../../browser/login-page';
import { requestFromServer, SERVER_USER_AGENT } from '../../browser/portal-request';
import { PROFILE_DIRS } from '../../browser/profiles';
import {
  RELEASE_READ_TIMEOUT_MS,
  type ReleaseListReader,
  type ReleasesRead,
} from '../../core/release-list-reader';
import { type AdobeContentRelease, isOfferable, mapContentReleases } from '../portal/content-releases';
import { extractReactContext } from '../portal/react-context';
import { PORTAL_URLS } from '../portal/urls';

const ADOBE_RELEASES_URL = PORTAL_URLS.releases;
const SESSION = { profile: PROFILE_DIRS.adobe, cookieDomain: AGENCIES.adobe.cookieDomains[0] };

const RELEASE_STATE_PENDING_APPROVE = 0;
const RELEASE_STATE_APPROVED = 2;
/** 10 is seen on releases that are in use; what it means is not known. The set only decides the mark. */
const RELEASE_STATES_RECOGNISED = new Set([RELEASE_STATE_PENDING_APPROVE, RELEASE_STATE_APPROVED, 10]);

export const adobeReleaseList: ReleaseListReader = {
  read: readAdobeReleases,
  reloginUrl: ADOBE_RELEASES_URL,
  failures: {
    auth: 'Adobe session expired and re-login failed',
    read: 'Could not read the Adobe releases page',
  },
};

async function readAdobeReleases(): Promise<ReleasesRead<AdobeRelease>> {
  if (!loadCookieString(SESSION.profile, SESSION.cookieDomain)) return { status: 'auth-failed' };
  const answer = await requestFromServer(SESSION, {
    url: ADOBE_RELEASES_URL,
    headers: {
      'user-agent': SERVER_USER_AGENT,
      accept: 'text/html,application/xhtml+xml',
      'accept-language': 'en-US,en;q=0.9',
    },
    timeoutMs: RELEASE_READ_TIMEOUT_MS,
  }).catch(() => undefined);
  if (!answer) return { status: 'read-failed' };

  const { status, finalUrl, text } = answer;
  // A lapsed session is sent on to the sign-in site, which answers 200.
  if (status === 401 || status === 403 || isLoginPage(finalUrl)) return { status: 'auth-failed' };
  // An account without releases has a context too, so a page without one is no empty list.
  const context = status >= 200 && status < 300 ? extractReactContext(text) : null;
  if (context === null) return { status: 'read-failed' };
  return { status: 'ok', releases: filterOfferable(mapContentReleases(context)) };
}

/** What we cannot decode is offered, marked, and in its place: the newest release is the likeliest to be wanted. */
function filterOfferable(releases: readonly AdobeContentRelease[]): AdobeRelease[] {
  return releases.filter(isOfferable).map(({ id, title, creationDate, releaseState, visibilityKnown }) => ({
    id,
    title,
    creationDate,
    releaseState,
    recognised: visibilityKnown && RELEASE_STATES_RECOGNISED.has(releaseState),
  }));
}
