/* The contributor's own: dashboard, earnings and releases. */
import { json, page, redirect } from '../portal-replies';
import { listPage, refuse } from './requests';
import { type Routes, signedIn } from './session';
import { portalNow, type ShutterstockState } from './state';

const period = (year: unknown, month: unknown) => `${year}-${`${month}`.padStart(2, '0')}`;
const money = (amount: number) => amount.toLocaleString('en-US', { style: 'currency', currency: 'USD' });

function runningMonth(state: ShutterstockState): string {
  const today = new Date(portalNow(state));
  return period(today.getFullYear(), today.getMonth() + 1);
}

/** Of all time, unless a month is given. */
function totals({ sales }: ShutterstockState, month?: string) {
  const counted = sales.filter((sale) => !month || sale.month === month);
  return {
    earnings: counted.reduce((sum, { dollars }) => sum + dollars, 0),
    downloads: counted.reduce((sum, { downloads }) => sum + downloads, 0),
  };
}

/** They come late, stand at zero for a moment, and count up. */
function figures(state: ShutterstockState): string {
  const { earnings, downloads } = totals(state);
  const unpaid = totals(state, runningMonth(state)).earnings;
  const steps = [0, 0, 1 / 2, 1].map(
    (share) => `<a href="/earnings">Unpaid earnings: ${money(unpaid * share)}</a>
      <div data-testid="lifetime-earnings-tabcontent"><h3>${money(earnings * share)}</h3>
      <h2>${Math.floor(downloads * share).toLocaleString('en-US')}</h2>downloads</div>`,
  );
  return `<section></section><script>
    ${JSON.stringify(steps)}.forEach((html, at) =>
      setTimeout(() => { document.querySelector('section').innerHTML = html; }, 700 * (at + 1)));
  </script>`;
}

export const accountRoutes: Routes = {
  'GET /': signedIn(() => redirect('/en/dashboard')),
  'GET /en/dashboard': signedIn((_, state) =>
    page(`<title>Dashboard</title><h1>Dashboard</h1>${state.plays.noFigures ? '' : figures(state)}
      <p><a href="/portfolio/not_submitted/photo">Not submitted</a></p>`),
  ),
  'GET /earnings': signedIn(() => page('<title>Earnings</title><h1>Earnings</h1>')),
  'GET /api/next/v2/earnings/aggregate': signedIn(({ query, headers }, state) => {
    // The content network lets only a browser through.
    if (!headers['sec-fetch-dest']) return page('<h1>Access denied</h1>', 403);
    const { aggregation_period, year, month } = query;
    if (aggregation_period !== 'day' || !/^\d{4}-([1-9]|1[0-2])$/.test(`${year}-${month}`))
      return refuse('Unknown period');
    // A month that is still to come answers like the running one.
    const [answered] = [period(year, month), runningMonth(state)].sort();
    return json({ ...totals(state, answered), days: [], categories: [] });
  }),
  'GET /api/next/media/releases': signedIn(({ query }, { releases }) =>
    query.visible === 'true' ? listPage(releases, query) : refuse('visible must be true'),
  ),
};
