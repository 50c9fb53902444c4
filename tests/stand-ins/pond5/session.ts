/* What stands before every page: the language of its address, the security check and the sign-in. */
import { randomUUID } from 'node:crypto';
import type { PortalPlan, PortalVisit } from '../portal';
import { type PortalReply, page, redirect } from '../portal-replies';
import type { Pond5State, Step } from './state';

export type Routes = PortalPlan<Pond5State>['routes'];
export type Route = Routes[string];

export const COOKIE_DOMAIN = '.pond5.com';
export const SESSION_COOKIE = 'PHPSESSID';
const MY_UPLOADS = '/en/index.php?page=my_uploads';
const CLEARANCE_COOKIE = 'datadome';
const SCOPE = `Domain=${COOKIE_DOMAIN}; Path=/; Secure`;

export const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

export function endSession(state: Pond5State): void {
  state.session = randomUUID();
}

export function isSignedIn({ cookies }: PortalVisit, { session }: Pond5State): boolean {
  return cookies[SESSION_COOKIE] === session;
}

/** A page that waits for the user to press its one button. */
function waitingPage(html: string, status = 200): PortalReply {
  return page(`<title>Pond5</title>${html}`, status);
}

function signInForm(): PortalReply {
  return waitingPage(
    `<p>You must be logged in to see this page.</p><form method="post" action="/session">
    <input name="username"> <input type="password" name="password"> <button id="login">Log in</button></form>`,
  );
}

function securityCheck(): PortalReply {
  return waitingPage(
    `<iframe title="DataDome CAPTCHA" srcdoc="Are you a person?"></iframe>
    <form method="post" action="/challenge"><button id="solve">I am</button></form>`,
    403,
  );
}

function raiseChallenge(state: Pond5State, step: Step): void {
  const { challenge } = state.plays;
  if (challenge?.at !== step || challenge.times === 0) return;
  if (challenge.after) challenge.after--;
  else {
    challenge.times = (challenge.times ?? 1) - 1;
    state.clearance = randomUUID();
  }
}

/** What is shown in place of the page of this step, if anything. */
export function obstacleAt(step: Step, visit: PortalVisit, state: Pond5State): PortalReply | undefined {
  const { plays } = state;
  const isCleared = () => !state.clearance || visit.cookies[CLEARANCE_COOKIE] === state.clearance;
  if (isCleared()) raiseChallenge(state, step);
  if (!isCleared()) return securityCheck();
  if (plays.sessionEndsAfter !== undefined && plays.sessionEndsAfter-- === 0) endSession(state);
  if (isSignedIn(visit, state)) return undefined;
  return plays.bouncesHome ? redirect('/') : signInForm();
}

/** Only the request that follows an English address is spared the account's own language. */
export function inEnglish(route: Route): Route {
  return async (visit, state) => {
    if (state.plays.prefersGerman && !visit.cookies.pinned) return redirect('/de/');
    const reply = await route(visit, state);
    const headers = {
      ...reply.headers,
      'cache-control': 'no-store',
      'set-cookie': 'pinned=; Max-Age=0; Path=/',
    };
    return { ...reply, headers };
  };
}

export const sessionRoutes: Routes = {
  'GET /en/*': ({ path, query }) =>
    redirect(`${path.slice(3)}?${new URLSearchParams(query)}`, 'pinned=en; Path=/'),
  'GET /de/': () => page('<title>Pond5</title><h1>Willkommen</h1>'),
  'GET /': (visit, state) =>
    isSignedIn(visit, state)
      ? page(`<title>Pond5</title><a href="${MY_UPLOADS}">My Uploads</a>`)
      : waitingPage('<form method="post" action="/session"><button id="login">Log in</button></form>'),
  // Both lead to the home page, which is no proof of a session.
  'POST /session': (_, { session }) => redirect('/', `${SESSION_COOKIE}=${session}; ${SCOPE}; HttpOnly`),
  'POST /challenge': (_, { clearance }) => redirect('/', `${CLEARANCE_COOKIE}=${clearance}; ${SCOPE}`),
};
