/* The frame of every portal page, and the pages about uploads. Asked by a script, they answer with their list. */
import { AGENCIES } from '../../../common/agencies/agencies';
import type { PortalVisit } from '../portal';
import { json, type PortalReply, page, script } from '../portal-replies';
import { LOGIN } from '../transfer/file-server';
import { CATEGORIES, listed, PAGE_SIZE, readList, rowOf } from './entries';
import { type Route, type Routes, signedIn, wantsJson } from './session';
import type { AdobeState, Place } from './state';

/**
 * The wide right margin of the body keeps the grid clear of the fixed side panel. The banner
 * covers the whole window above the rest, so clicks land on it and not on the controls beneath.
 */
const STYLE = `<style>
  body { font: 14px sans-serif; margin: 16px 340px 16px 16px } nav { display: flex; gap: 16px; margin-bottom: 12px }
  #grid { display: flex; flex-wrap: wrap; gap: 8px; margin-top: 12px }
  [title="Content tile"] { width: 110px; padding: 4px; overflow-wrap: anywhere }
  [aria-selected="true"] { outline: 3px solid royalblue } label { display: block; margin: 6px 0 }
  aside { position: fixed; inset: 0 0 0 auto; width: 300px; padding: 12px; overflow: auto; background: #eee }
  .modal--ftp:not([data-state="show"]) { display: none }
  .banner { position: fixed; inset: 0; z-index: 1; padding: 80px; background: #eeee }
  .text-sregular { max-height: 80px; overflow: auto }
  .modal__content { position: fixed; top: 80px; left: 60px; width: 350px; padding: 20px; background: white; border: 1px solid }
</style>`;

const THUMBNAIL = `<svg xmlns="http://www.w3.org/2000/svg" width="110" height="70">
  <path d="M0 0h110v70H0z" fill="lightblue"/><path d="M0 70l40-45 25 25 15-12 30 32z" fill="seagreen"/></svg>`;

/**
 * The style sheet hides this until `data-state` becomes `show`, so the login is in the markup
 * before it can be seen.
 */
const SFTP_PANEL = `<p class="modal--ftp" data-state="hide">
  Host ${AGENCIES.adobe.transferHost}, user ${LOGIN.username}, password ${LOGIN.password}</p>`;

/**
 * Puts the page's data into a script as URI-encoded JSON. The encoding turns double quotes and
 * angle brackets into percent codes, so a file name can neither end the string nor close the
 * script, and the pattern in `ask` can read up to the next quote. `more` is spread after the token
 * and before `reduxState`, so it can replace the first but not the second.
 */
export function portalPage(state: AdobeState, html: string, more: object = {}): PortalReply {
  const { noToken, issuesTab } = state.plays;
  const context = {
    ...(!noToken && { csrfToken: state.token }),
    ...more,
    reduxState: { contentReleases: state.releases },
  };
  // Without the play the tab is a link, with `without-link` it is bare text, and with `absent` the
  // whole span is left out below.
  const issues = issuesTab ? 'Upload issues' : '<a href="/en/uploads/issues">Upload issues</a>';
  return page(`<title>Adobe Stock Contributor</title>${STYLE}
    <script>window.__react_context__ = "${encodeURIComponent(JSON.stringify(context))}";</script>
    <nav>
      <a href="/en/portfolio">Dashboard</a><a href="/en/uploads">New</a><a href="/en/uploads/review">In review</a>
      <a href="/en/uploads/rejected">Not accepted</a><a href="/en/insights/earnings">Insights</a>
      ${issuesTab === 'absent' ? '' : `<span data-t="sub_menu_upload_failures">${issues}</span>`}
    </nav>
    <button data-t="submit-moderation-button" disabled>Submit 0 files</button>
    ${html}`);
}

/**
 * A missing, empty, zero or non-numeric value falls back to page 1 or the usual size: `?page=3`
 * gives page 3 with `PAGE_SIZE`, and `?page=0` gives page 1. Negative numbers pass through
 * unchanged.
 */
export function pagingOf({ query }: PortalVisit): [page: number, limit: number] {
  return [Number(query.page) || 1, Number(query.limit) || PAGE_SIZE];
}

/**
 * Gives one address two answers: a script gets the list of `place` as JSON, a browser gets the
 * page from `show`. The session is checked before either.
 */
function listOrPage(place: Place, show: Route): Route {
  return signedIn((visit, state) => {
    if (!wantsJson(visit)) return show(visit, state);
    const list = readList(state, place, ...pagingOf(visit));
    return json({ ...list, contentCategories: CATEGORIES, contentReleases: state.releases });
  });
}

/**
 * Browsers send `document` in `sec-fetch-dest` when they open a page and another value when a
 * script fetches it. Only the first goes through `readList`; the other builds its rows straight
 * from the entries.
 */
function uploadsPage({ headers, query }: PortalVisit, state: AdobeState): PortalReply {
  // Fetching the page for its token does not count as a look at the list.
  const content =
    headers['sec-fetch-dest'] === 'document'
      ? readList(state, 'pending').content
      : listed(state, 'pending').slice(0, PAGE_SIZE).map(rowOf);
  const {
    banner,
    submitDisabled,
    refusal,
    noBrowse,
    noTerms,
    missingControls = [],
    sessionEndsAtClick,
  } = state.plays;
  // A refusal that lets some submits through first leaves the button usable: `after: 2` keeps this
  // true, while `after: 0` or no `after` makes it false from the start.
  const maySubmit = !submitDisabled && !(refusal && !refusal.after);
  // Only the switches that the page itself must act out are handed to the browser; the others stay
  // on the server.
  const plays = { maySubmit, noBrowse, noTerms, missingControls, sessionEndsAtClick };
  const html = `<button data-t="upload-file-tab" ${noBrowse ? 'disabled' : ''}>Upload</button>
    <button data-t="edit-menu-upload-csv">Upload CSV</button>
    <button hidden>Browse</button>
    <p id="drop-zone" hidden>Drop your files here, or <button id="browse">Browse</button></p>
    ${query.upload ? SFTP_PANEL : ''}<div id="grid"></div><aside></aside>
    ${banner ? '<div class="banner">Cookies? <button>Accept all</button></div>' : ''}
    <script type="module" src="/in-page/dialogs.js"></script>`;
  return portalPage(state, html, { content, contentCategories: CATEGORIES, plays });
}

function reviewPage(_: PortalVisit, state: AdobeState): PortalReply {
  // Worked out before `readList` is called below, so it tells how the entries stood before this
  // read. It is true while at least one file in review still has reads to wait.
  const isFilling = state.entries.some(({ place, waits }) => place === 'review' && waits.review > 0);
  const plays = { isFilling, isUnreadable: state.plays.reviewUnreadable };
  const html = '<div id="grid"></div><script type="module" src="/in-page/review.js"></script>';
  return portalPage(state, html, { ...readList(state, 'review'), plays });
}

/**
 * Scripts and thumbnails are served without `signedIn`, so they load whatever the session's state.
 * A request for `/in-page/review.js` is answered with the script `adobe/in-page/review.js`.
 */
export const uploadPageRoutes: Routes = {
  'GET /en/uploads': listOrPage('pending', uploadsPage),
  'GET /en/uploads/review': listOrPage('review', reviewPage),
  'GET /en/uploads/issues': listOrPage('issues', (_, state) =>
    portalPage(state, '<h1>Upload issues</h1>', readList(state, 'issues')),
  ),
  'GET /en/uploads/releases': signedIn((_, state) => portalPage(state, '<h1>Releases</h1>')),
  'GET /in-page/*.js': ({ path }) => script(`adobe${path}`),
  'GET /thumbnails/*': () => ({ headers: { 'content-type': 'image/svg+xml' }, body: THUMBNAIL }),
};
