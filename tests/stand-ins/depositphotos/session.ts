/* Who is let in: the login page, the session cookie and the token of the uploads. */
import { randomUUID } from 'node:crypto';
import { AGENCIES } from '../../../common/agencies/agencies';
import type { PortalPlan, PortalVisit } from '../portal';
import { page, redirect } from '../portal-replies';
import type { DepositphotosState } from './state';

export type Routes = PortalPlan<DepositphotosState>['routes'];
export type Route = Routes[string];

export const WEBSITE = AGENCIES.depositphotos.website;
export const COOKIE_DOMAIN = '.depositphotos.com';
export const SESSION_COOKIE = 'ART';
export const notFound = () => page('<title>Not found</title><h1>404</h1>', 404);

/** The token belongs to the login. */
export function endSession(state: DepositphotosState): void {
  Object.assign(state, { session: randomUUID(), token: randomUUID() });
}

/** The website does so from time to time. The token stays. */
export function renewSession(state: DepositphotosState): string {
  state.session = randomUUID();
  return sessionCookieOf(state);
}

const sessionCookieOf = ({ session }: DepositphotosState) =>
  `${SESSION_COOKIE}=${session}; Domain=${COOKIE_DOMAIN}; Path=/; Secure; HttpOnly`;

export function signedIn(route: Route): Route {
  return (visit, state) => {
    const { plays } = state;
    if (`https://${visit.host}` !== WEBSITE) return notFound();
    if (plays.sessionEndsAfter !== undefined && plays.sessionEndsAfter-- === 0) endSession(state);
    return visit.cookies[SESSION_COOKIE] === state.session ? route(visit, state) : redirect('/login.html');
  };
}

/** What only the scripts of the website's pages ask for. */
export function fromScript(route: Route): Route {
  return signedIn((visit, state) =>
    visit.headers['x-requested-with'] === 'XMLHttpRequest' ? route(visit, state) : notFound(),
  );
}

/** The one file of an upload form, if its fields are these, in this order, with the token in both places. */
export function uploadedFile(
  { fields, files }: PortalVisit,
  { token }: DepositphotosState,
  { progressId, mode }: { progressId?: string; mode: string },
) {
  const due = { 'X-Progress-ID': progressId, swfu_ssid: token, swfu_user_ih: token, file_mode: mode };
  const isRight = JSON.stringify(fields) === JSON.stringify(due) && files.length === 1;
  return isRight && files[0]?.field === 'file' ? files[0] : undefined;
}

const LOG_IN_WHEN_SEEN = `<script>
  if (!navigator.userAgent.includes('Headless')) setTimeout(() => document.querySelector('#login').click(), 500);
</script>`;

export const loginRoutes: Routes = {
  'GET /login.html': (_, { plays }) =>
    page(`<title>Log In | DepositPhotos</title><form method="post"><button id="login">Log in</button></form>
      ${plays.userLogsIn ? LOG_IN_WHEN_SEEN : ''}`),
  'POST /login.html': (_, state) => redirect('/files/unfinished.html', sessionCookieOf(state)),
};
