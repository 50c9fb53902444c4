/* What the routes demand of a request, and what their answers share. */
import type { PortalVisit } from '../portal';
import { json, type PortalReply } from '../portal-replies';
import { type Route, signedIn } from './session';
import type { MediaType, ShutterstockState } from './state';

const PAGE_SIZE = 100;
const DEFAULT_PAGE_SIZE = 25;

export const refuse = (message: string, status = 400) => json({ success: false, message }, status);
export const iso = (time?: number) => (time === undefined ? null : new Date(time).toISOString());

export function typeOf(word?: string): MediaType | undefined {
  return word === 'photo' || word === 'video' ? word : undefined;
}

export function pageOf<Row>(rows: Row[], page: string | undefined, size = PAGE_SIZE): Row[] {
  const end = Number(page ?? 1) * size;
  return rows.slice(end - size, end);
}

export function listPage(rows: unknown[], query: PortalVisit['query'], largest = PAGE_SIZE): PortalReply {
  const size = Number(query.perPage ?? DEFAULT_PAGE_SIZE);
  if (!(size >= 1 && size <= largest)) return refuse(`perPage must be from 1 to ${largest}`);
  if (!/^[1-9]\d*$/.test(query.page ?? '1')) return refuse('page must be 1 or more');
  return json({ data: pageOf(rows, query.page, size), totalCount: rows.length });
}

/** A list of the one media type that the query names. */
export function typedList(
  answer: (type: MediaType, query: PortalVisit['query'], state: ShutterstockState) => PortalReply,
): Route {
  return signedIn(({ query }, state) => {
    const type = typeOf(query.mediaType);
    return type ? answer(type, query, state) : refuse('mediaType must be photo or video');
  });
}

export function write<Body>(
  answer: (body: Partial<Body>, state: ShutterstockState, visit: PortalVisit) => PortalReply,
): Route {
  return signedIn((visit, state) => {
    if (!visit.headers['content-type']?.startsWith('application/json')) return refuse('Not JSON', 415);
    let body: Partial<Body>;
    try {
      body = JSON.parse(visit.body.toString()) ?? {};
    } catch {
      return refuse('Not JSON');
    }
    return answer(body, state, visit);
  });
}

export function nextData(state: ShutterstockState, pageProps: object): string {
  const buildId = state.plays.noBuildId ? undefined : state.buildId;
  const text = JSON.stringify({ props: { pageProps }, buildId, locale: state.locale }).replaceAll(
    '<',
    '\\u003c',
  );
  return `<script id="__NEXT_DATA__" type="application/json">${text}</script>
    <script>window.__NEXT_DATA__ = JSON.parse(document.getElementById('__NEXT_DATA__').textContent)</script>`;
}
