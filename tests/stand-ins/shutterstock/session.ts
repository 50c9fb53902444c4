/* Who is let in: the sign-in site and the session cookie. */
import { randomUUID } from 'node:crypto';
import { AGENCIES } from '../../../common/agencies/agencies';
import type { PortalPlan, PortalVisit } from '../portal';
import { json, type PortalReply, page, redirect, sendWhenTyped } from '../portal-replies';
import type { LOGIN } from '../transfer/file-server';
import type { ShutterstockState } from './state';

export type Routes = PortalPlan<ShutterstockState>['routes'];
export type Route = Routes[string];

export const PORTAL = AGENCIES.shutterstock.website;
export const SIGN_IN_SITE = 'https://accounts.shutterstock.com';
export const SESSION_COOKIE = 'nextc.sid';
export const SESSION_SECONDS = 30 * 24 * 3600;

export function endSession(state: ShutterstockState): void {
  state.session = randomUUID();
}

export function signedIn(route: Route): Route {
  return (visit, state) => {
    const { plays } = state;
    if (`https://${visit.host}` !== PORTAL) return { status: 404 };
    if (plays.sessionEndsAfter !== undefined && plays.sessionEndsAfter-- === 0) endSession(state);
    if (visit.cookies[SESSION_COOKIE] === state.session) return route(visit, state);
    if (/^\/(api|_next)\//.test(visit.path)) return json({ message: 'Unauthorized' }, 401);
    const next = `${visit.path}?${new URLSearchParams(visit.query)}`.replace(/\?$/, '');
    return redirect(`${SIGN_IN_SITE}/login?${new URLSearchParams({ next })}`);
  };
}

function form({ plays }: ShutterstockState, password: string, complaint = ''): PortalReply {
  const reply = page(`<title>Log in</title><h1>Shutterstock Contributor</h1><p>${complaint}</p>
    <form method="post"><label>User name <input name="username"></label>
    <label>Password <input type="password" name="password"></label> <button id="login">Log In</button></form>
    ${plays.userSendsSignIn && !complaint ? sendWhenTyped('password', password, '#login') : ''}`);
  // A request of a portal page that is led here gets the form, not a network error.
  const open = { 'access-control-allow-origin': PORTAL, 'access-control-allow-credentials': 'true' };
  return { ...reply, headers: { ...reply.headers, ...open } };
}

function redeem({ query }: PortalVisit, state: ShutterstockState): PortalReply {
  if (!state.ticket || query.ticket !== state.ticket) return { status: 403 };
  state.ticket = undefined;
  return redirect(
    PORTAL + (query.next ?? '/'),
    `${SESSION_COOKIE}=${state.session}; Max-Age=${SESSION_SECONDS}; Path=/; Secure; HttpOnly`,
  );
}

/** One account serves the portal and the FTPS server. */
export function signInRoutes(account: typeof LOGIN): Routes {
  return {
    'GET /login': (_, state) => form(state, account.password),
    'POST /login': ({ fields, query }, state) => {
      if (fields.username !== account.username || fields.password !== account.password)
        return form(state, account.password, 'The user name or the password is wrong.');
      state.ticket = randomUUID();
      return redirect(`${PORTAL}/welcome?${new URLSearchParams({ ...query, ticket: state.ticket })}`);
    },
    'GET /welcome': redeem,
  };
}
