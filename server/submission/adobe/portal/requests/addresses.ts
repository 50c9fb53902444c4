/* Where the portal's own client sends its requests, and how it dresses them. */
import { PORTAL_URLS } from '../urls';

/** The portal cuts a larger number down to this. */
const ADOBE_LIST_PAGE_SIZE = 100;

const at = (path: string) => PORTAL_URLS.portal + path;
const paging = (page: number) => `?limit=${ADOBE_LIST_PAGE_SIZE}&page=${page}`;

export const buildUploadsListUrl = (page: number) => PORTAL_URLS.uploads + paging(page);
export const buildReviewListUrl = (page: number) => PORTAL_URLS.review + paging(page);
export const buildCaptchaClearanceUrl = () => at('/en/captcha/objectIdentification');
export const buildIndexationSaveUrl = () => at('/en/indexation/save?m=1');
export const buildContentSubmitUrl = () => at('/en/content/submit?m=1');
export const buildCsvProcessUrl = () => at('/en/csv/process');
export const buildCsvStatusUrl = () => at('/en/csv/status');
export const buildContentDeleteUrl = () => at('/en/content/');

/** Without the second header, in this spelling, the portal answers with a page. */
export function buildAdobeGetHeaders(): Record<string, string> {
  return { Accept: 'application/json', 'X-Requested-With': 'XMLHTTPRequest' };
}

export function buildAdobePostHeaders(token: string): Record<string, string> {
  return { ...buildAdobeGetHeaders(), 'Content-Type': 'application/json', 'csrf-token': token };
}

/** A deletion is answered with the pending list, so the portal wants to know which view of it. */
export function buildAdobeDeleteFilters() {
  return { limit: ADOBE_LIST_PAGE_SIZE, page: 1, sortBy: 'create_desc', status: 'new' };
}

const CSRF_TOKEN_PATTERN = /%22csrfToken%22%3A%22([^%"]+)%22/;

/** Of any length: a wrong token costs one refused write, a rejected good one every chunk. */
export function extractCsrfToken(html: string): string | null {
  return CSRF_TOKEN_PATTERN.exec(html)?.[1] ?? null;
}
