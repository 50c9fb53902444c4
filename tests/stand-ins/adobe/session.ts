/* Who is let in: the sign-in site, the session cookie and the token of a write. */
import { randomUUID } from 'node:crypto';
import { AGENCIES } from '../../../common/agencies/agencies';
import type { PortalPlan, PortalVisit } from '../portal';
import { json, type PortalReply, page, redirect, sendWhenTyped } from '../portal-replies';
import type { AdobeState } from './state';

export type Routes = PortalPlan<AdobeState>['routes'];
export type Route = Routes[string];

export const PORTAL = AGENCIES.adobe.website;
export const SIGN_IN_SITE = 'https://auth.services.adobe.com';
/** Another company's sign-in, which must never be given the Adobe password. */
export const OTHER_SIGN_IN_SITE = 'https://accounts.stand-in.test';

/**
 * Nothing is deleted: a new id is drawn, and cookies with the former one no longer match.
 */
export function endSession(state: AdobeState): void {
  state.session = randomUUID();
}

export function wantsJson({ headers }: PortalVisit): boolean {
  // A missing header becomes the text `undefined`, which does not match, so such a request is
  // taken for a browser's.
  return String(headers['x-requested-with']).toLowerCase() === 'xmlhttprequest';
}

/**
 * Guards a route of the portal. A request without the current session gets a 401 if a script sent
 * it, and otherwise a redirect to the sign-in site that remembers where it was going.
 */
export function signedIn(route: Route): Route {
  return (visit, state) => {
    const { plays } = state;
    if (!PORTAL.endsWith(`//${visit.host}`)) return { status: 404 };
    // With 2, two requests pass and the third finds 0 and ends the session. This comes before the
    // cookie is compared, so that third request is itself refused. The count then goes below zero
    // and does not match again.
    if (plays.sessionEndsAfter !== undefined && plays.sessionEndsAfter-- === 0) endSession(state);
    if (visit.cookies.session === state.session) return route(visit, state);
    if (wantsJson(visit)) return json({ message: 'Unauthorized' }, 401);
    // Without a query the text would end in a bare question mark, which is cut off: `/en/uploads?`
    // becomes `/en/uploads`.
    const next = `${visit.path}?${new URLSearchParams(visit.query)}`.replace(/\?$/, '');
    return redirect(`${SIGN_IN_SITE}/email?${new URLSearchParams({ next })}`);
  };
}

/** Asked without the header of a script, the portal answers with a page. */
export function jsonOnly(route: Route): Route {
  return signedIn((visit, state) => (wantsJson(visit) ? route(visit, state) : page('<h1>Adobe Stock</h1>')));
}

/**
 * The token is replaced before the route runs, so it is spent even if the write then fails. A
 * request with a wrong token leaves the current one valid.
 */
export function withToken(route: Route): Route {
  return jsonOnly((visit, state) => {
    if (visit.headers['csrf-token'] !== state.token) return json({ message: 'Invalid CSRF token' }, 403);
    state.token = randomUUID();
    return route(visit, state);
  });
}

/**
 * Wraps a write that takes JSON. The checks run in order: session (401), script header, token
 * (403), content type (415), syntax (400). A 415 or 400 has therefore already used up the token.
 * The body's shape is not checked, and the JSON text `null` reaches `answer` as null.
 */
export function write<Body>(
  answer: (body: Body | null, state: AdobeState, visit: PortalVisit) => ReturnType<Route>,
): Route {
  return withToken((visit, state) => {
    if (!visit.headers['content-type']?.startsWith('application/json'))
      return json({ message: 'Not JSON' }, 415);
    let body: Body | null;
    try {
      body = JSON.parse(visit.body.toString());
    } catch {
      return json({ message: 'Not JSON' }, 400);
    }
    return answer(body, state, visit);
  });
}

/**
 * The form has no action, so it posts to its own address and `next` stays in the query. After a
 * complaint it is not sent automatically again, or a refused entry would be repeated without end.
 */
function form(name: 'email' | 'password', { plays, account }: AdobeState, complaint = ''): PortalReply {
  const other = name === 'email' ? 'password' : 'email';
  return page(`<title>Sign in</title><h1>Sign in</h1><p>${complaint}</p>
    <form method="post"><label>Your ${name} <input type="${name}" name="${name}"></label>
    <input type="${other}" hidden>
    <button id="continue">Continue</button></form>
    <a id="other-sign-in" href="${OTHER_SIGN_IN_SITE}/login">Continue with another account</a>
    ${plays.userSendsSignIn && !complaint ? sendWhenTyped(name, account[name], '#continue') : ''}`);
}

/** Behind the portal's address stand parts of the sign-in's own. */
const BACK_FROM_SIGN_IN = '#old_hash=&from_ims=true?client_id=contributor&api=authorize&scope=openid';

/**
 * Sets the cookie for the whole of `adobe.com`, since it is given out on the sign-in host but
 * needed on the portal's. With `next=/en/uploads` the browser lands on that path, followed by the
 * fragment above; without `next` it lands on `/`.
 */
function letIn({ query }: PortalVisit, { session }: AdobeState): PortalReply {
  return redirect(
    PORTAL + (query.next ?? '/') + BACK_FROM_SIGN_IN,
    `session=${session}; Domain=adobe.com; Path=/; Secure; HttpOnly`,
  );
}

/**
 * Each step hands the query on to the following one, from address to password or renewal, so that
 * `letIn` still finds `next` at the end.
 */
export const signInRoutes: Routes = {
  // The renewal is a script's work, so that a plain request ends on the sign-in site.
  'GET /email': (_, state) =>
    state.plays.renewsSilently
      ? page(`<script>fetch(location.href).then(() => location.replace('/renew' + location.search))</script>`)
      : form('email', state),
  'GET /renew': (visit, state) => (state.plays.renewsSilently ? letIn(visit, state) : { status: 403 }),
  'POST /email': ({ fields, query }, state) =>
    fields.email === state.account.email
      ? redirect(`/password?${new URLSearchParams(query)}`)
      : form('email', state, 'There is no account with this address.'),
  'GET /password': (_, state) => form('password', state),
  'POST /password': (visit, state) =>
    visit.fields.password === state.account.password
      ? letIn(visit, state)
      : form('password', state, 'That is not the password.'),
  'GET /login': () => page('<input type="email" name="email"><input type="password" name="password">'),
  'POST /__stand-in/end-session': (_, state) => {
    endSession(state);
    // Cleared so that the page does not end the session again at the same click once the user has
    // signed in anew.
    state.plays.sessionEndsAtClick = undefined;
    return json({});
  },
};
