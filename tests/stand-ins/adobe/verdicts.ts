/* What became of the files after review, and what they have earned. */
import type { PortalVisit } from '../portal';
import { json, type PortalReply } from '../portal-replies';
import { readList } from './entries';
import { pagingOf, portalPage } from './pages';
import { jsonOnly, type Routes, signedIn, wantsJson } from './session';
import type { AdobeState, Place } from './state';

/**
 * The record type demands a code for each place, so a new `Place` won't compile until it has one
 * here. Files under upload issues share the code of pending ones.
 */
const HISTORY_CODES: Record<Place, number> = {
  pending: 1,
  issues: 1,
  approved: 4,
  rejected: 5,
  deleted: 6,
  review: 22,
};

type Sales = AdobeState['sales'];

const inDollars = (sum: number) => sum.toLocaleString('en-US', { style: 'currency', currency: 'USD' });
/**
 * Adds up one column of the sales; an empty list gives 0.
 */
const total = (sales: Sales, of: 'dollars' | 'downloads') => sales.reduce((sum, sale) => sum + sale[of], 0);

/** Unlike the lists of uploads, these two are keyed by id. */
function verdictList(visit: PortalVisit, state: AdobeState, place: Place): PortalReply {
  // Without the play the limit is Infinity and no page is refused. With 2, pages 1 and 2 are
  // answered, and page 3 gets a 429 before the list is read.
  const { throttledAfterPage = Infinity, wrongCurrentPage } = state.plays;
  const [page, limit] = pagingOf(visit);
  if (page > throttledAfterPage) return json({ message: 'Too many requests' }, 429);
  const { content, contentMeta } = readList(state, place, page, limit);
  if (wrongCurrentPage) contentMeta.currentPage++;
  // Ids of this size count as integer keys, which JavaScript puts in ascending order, so the order
  // of the list is lost here. A reader who needs it can't rely on the sequence of the keys.
  return json({ content: Object.fromEntries(content.map((row) => [row.id, row])), contentMeta });
}

/** Opens on this year's figures, unless it is told otherwise. */
function dashboard({ query }: PortalVisit, state: AdobeState): PortalReply {
  // Returns three texts in the order of the page's bold cells: earnings, downloads, available. The
  // first two follow the sales passed in, but the last is the sum of all sales less what was paid
  // out. With $10 sold last year and $5 this year, this year's figures show $5.00 earned and
  // $15.00 available.
  const figuresOf = (sales: Sales) =>
    state.plays.figuresMissing
      ? ['', '', '']
      : [
          inDollars(total(sales, 'dollars')),
          total(sales, 'downloads').toLocaleString('en-US'),
          inDollars(total(state.sales, 'dollars') - state.paidOut),
        ];
  const year = figuresOf(state.sales.filter(({ month }) => month.startsWith(`${new Date().getFullYear()}`)));
  const { lifetimeMs, countingMs } = state.delays;
  // With `total` or `year`, changing the list loads the page again with that range in its address.
  // `year` thus brings the reader back to this year's figures although lifetime was chosen.
  const { opensOnLifetime, reloadsForLifetime = '' } = state.plays;
  const selected = opensOnLifetime || query.range === 'total' ? 'selected' : '';
  // The script fills the cells from both sets of figures. While counting, `partOf` shows a
  // rounded-down share of the number: half of `$1,234.50` appears as `$617`, and at the end the
  // text is shown exactly as prepared. Each repeat passes the first `start` on, or the count would
  // begin again. Without a reload, a change of the list leaves the old figures standing for
  // `lifetimeMs`, so a reader that doesn't wait gets the wrong ones. The backslashes in the
  // pattern are doubled because the template literal takes one away.
  return portalPage(
    state,
    `<select name="timeFrameSelect"><option value="year">This year</option><option value="total" ${selected}>Lifetime</option></select>
    <p>Earnings <b class="stats-earnings"></b></p><p>Downloads <b class="stats-downloads"></b></p>
    <p>Available <b class="available-earnings"></b></p>
    <script type="module">
      const figures = ${JSON.stringify({ year, total: figuresOf(state.sales) })};
      const list = document.querySelector('select');
      const partOf = (text, share) => text.replace(/[\\d,.]+/, (figure) =>
        share < 1 ? Math.floor(figure.replaceAll(',', '') * share).toLocaleString('en-US') : figure);
      const show = (start = Date.now()) => {
        const share = ${countingMs} ? Math.min(1, (Date.now() - start) / ${countingMs}) : 1;
        document.querySelectorAll('b').forEach((cell, at) => cell.textContent = partOf(figures[list.value][at], share));
        if (share < 1) setTimeout(show, 100, start);
      };
      show();
      const reload = () => { location.search = 'range=${reloadsForLifetime}'; };
      list.onchange = ${reloadsForLifetime !== ''} ? reload : () => setTimeout(show, ${lifetimeMs});
    </script>`,
  );
}

function insights({ query }: PortalVisit, state: AdobeState): PortalReply {
  // Missing dates stand for the start of this year and a far end, and a missing range for `month`.
  // Both dates are joined and tested at once, so `2024-1-1` as either one leads to the page with
  // nothing to show.
  const { start_date: start = `${new Date().getFullYear()}-01-01`, end_date: end = '9999-12-31' } = query;
  const isUnderstood =
    (query.time_range ?? 'month') === 'month' && /^(\d{4}-\d\d-\d\d){2}$/.test(start + end);
  if (!isUnderstood || state.plays.figuresMissing) return portalPage(state, '<p>Nothing to show.</p>');
  // Takes each month once. Text in the form YYYY-MM sorts and compares by time, so no dates are
  // needed. The day is cut off the limits: a start of 2024-03-15 still brings in the whole of
  // March.
  const rows = [...new Set(state.sales.map(({ month }) => month))]
    .filter((month) => month >= start.slice(0, 7) && month <= end.slice(0, 7))
    .sort()
    .map((month) => {
      // A bare YYYY-MM is read as midnight UTC on the first. Named in local time, 2024-03 would
      // come out as February west of Greenwich.
      const name = new Date(month).toLocaleString('en-US', { month: 'long', timeZone: 'UTC' });
      const year = month.slice(0, 4);
      const sales = state.sales.filter((sale) => sale.month === month);
      return `<tr><td class="table__column-date"><span aria-label="${name} 1, ${year}">${name} ${year}</span></td>
        <td>${inDollars(total(sales, 'dollars'))}</td></tr>`;
    });
  // The table is served empty and filled after a second, so a reader must wait for the rows and
  // not just for the table.
  return portalPage(
    state,
    `<table data-t="insights-earnings-table"><tbody></tbody></table>
    <script>
      setTimeout(() => { document.querySelector('tbody').innerHTML = ${JSON.stringify(rows.join(''))}; }, 1000);
    </script>`,
  );
}

/**
 * A script gets the list of `place`, and a browser opening the same address gets the dashboard,
 * whichever place it is.
 */
const listOrDashboard = (place: Place) =>
  signedIn((visit, state) => (wantsJson(visit) ? verdictList(visit, state, place) : dashboard(visit, state)));

export const verdictRoutes: Routes = {
  'GET /': signedIn(dashboard),
  'GET /en/portfolio': listOrDashboard('approved'),
  'GET /en/uploads/rejected': listOrDashboard('rejected'),
  'GET /en/insights/earnings': signedIn(insights),
  'GET /en/content/*/history': jsonOnly(({ path }, { entries }) => {
    // Looks through all entries, whatever their place, so a deleted file still has a history. An
    // id that was never given out gets a 404.
    const entry = entries.find(({ id }) => path === `/en/content/${id}/history`);
    if (!entry) return json({ message: 'Not found' }, 404);
    return json({ status: HISTORY_CODES[entry.place], cause: entry.cause ?? null });
  }),
};
