/* Who is let in, in which language, and what the routes demand of a request. */
import { randomUUID } from 'node:crypto';
import { AGENCIES } from '../../../common/agencies/agencies';
import type { PortalPlan, PortalVisit } from '../portal';
import { json, type PortalReply, page, redirect } from '../portal-replies';
import type { Batch, GettyState } from './state';

export type Routes = PortalPlan<GettyState>['routes'];
export type Route = Routes[string];

export const PORTAL = AGENCIES.getty.website;
export const COOKIE_DOMAIN = '.gettyimages.com';
export const SESSION_COOKIE = '_esp_session';
export const BATCHES = '/api/submission/v1/submission_batches';
const SCOPE = `Domain=${COOKIE_DOMAIN}; Path=/; Secure; SameSite=Lax`;
const HOME = '/contribute/batches';

export const refuse = (message: string, status = 422) => json({ errors: [message] }, status);

export function endSession(state: GettyState): void {
  state.session = randomUUID();
}

export function signedIn(route: Route): Route {
  return (visit, state) => {
    const { plays } = state;
    if (`https://${visit.host}` !== PORTAL) return { status: 404 };
    if (plays.sessionEndsAfter !== undefined && plays.sessionEndsAfter-- === 0) endSession(state);
    if (visit.cookies[SESSION_COOKIE] === state.session) return route(visit, state);
    if (/^\/(api|ui\/v2)\//.test(visit.path)) return refuse('Unauthorized', 401);
    return redirect(`/sign-in?returnUrl=${visit.path}`);
  };
}

/** The JSON object that a request carries, if it says so and does. */
export function bodyOf<Body>({ headers, body }: PortalVisit): Partial<Body> {
  try {
    return (headers['content-type']?.startsWith('application/json') && JSON.parse(body.toString())) || {};
  } catch {
    return {};
  }
}

export function findBatch(state: GettyState, id: unknown): Batch | undefined {
  return state.batches.find((batch) => `${batch.id}` === id && !batch.isDeleted);
}

/** A route below the address of one batch. */
export function ofBatch(
  answer: (batch: Batch, visit: PortalVisit, state: GettyState) => ReturnType<Route>,
): Route {
  return signedIn((visit, state) => {
    const batch = findBatch(state, /batches\/([^/]+)/.exec(visit.path)?.[1]);
    return batch ? answer(batch, visit, state) : refuse('No such batch', 404);
  });
}

/** A document load: the language cookie becomes the account's language. Of two such cookies the older counts. */
export function loadLanguage({ headers }: PortalVisit, { preferences, plays }: GettyState): 'en' | 'de' {
  const culture = /(?:^|; )_culture=([^;]*)/.exec(headers.cookie ?? '')?.[1];
  if (culture && !plays.keepsLanguage) preferences.locale = decodeURIComponent(culture);
  return /^(en(-|$)|$)/i.test(`${preferences.locale ?? ''}`) ? 'en' : 'de';
}

function form({ plays }: GettyState, complaint = ''): PortalReply {
  const check = '<label><input type="checkbox" id="human" name="human"> I am a person</label>';
  return page(`<title>Sign in</title><h1>ESP</h1><p>${complaint}</p><form method="post">
    <label>User name <input id="new_session_username" name="username"></label>
    <label>Password <input id="new_session_password" name="password" type="password"></label>
    ${plays.humanCheck ? check : ''} <button id="sign_in">Sign in</button></form>`);
}

export const sessionRoutes: Routes = {
  'GET /sign-in': ({ cookies, query }, state) =>
    cookies[SESSION_COOKIE] === state.session ? redirect(query.returnUrl ?? HOME) : form(state),
  'POST /sign-in': ({ fields, query }, state) => {
    const { account, plays, preferences } = state;
    if (fields.username !== account.username || fields.password !== account.password)
      return form(state, 'The user name or the password is wrong.');
    if (plays.humanCheck && !fields.human) return form(state, 'Please show that you are a person.');
    return redirect(
      query.returnUrl ?? HOME,
      `${SESSION_COOKIE}=${state.session}; ${SCOPE}; HttpOnly`,
      `_culture=${preferences.locale ?? ''}; ${SCOPE}`,
    );
  },
  'GET /api/account/v1/user_preferences': signedIn((_, state) => json(state.preferences)),
  'PUT /api/account/v1/user_preferences': signedIn((visit, state) => {
    const { preferences } = bodyOf<{ preferences: unknown }>(visit);
    if (typeof preferences !== 'string' || !preferences.startsWith('{'))
      return refuse('preferences must be the text of an object');
    state.preferences = JSON.parse(preferences);
    return json(state.preferences);
  }),
};
