/* The account site with the monthly statements. Only the portal's link signs in there. */
import { createHash } from 'node:crypto';
import { page, redirect } from '../portal-replies';
import { PORTAL, type Route, type Routes, signedIn } from './session';
import type { GettyState } from './state';

export const ACCOUNT_SITE = 'https://accountmanagement.gettyimages.com';

const ticketOf = ({ session }: GettyState) => createHash('sha256').update(session).digest('hex');
const dayText = (date: Date, options: Intl.DateTimeFormatOptions) =>
  date.toLocaleDateString('en-US', options);

function onAccountSite(route: Route): Route {
  return (visit, state) => {
    if (`https://${visit.host}` !== ACCOUNT_SITE) return { status: 404 };
    return visit.cookies.account === ticketOf(state) ? route(visit, state) : redirect('/login');
  };
}

function statementOf([period, dollars]: [string, number]) {
  const [year = 0, month = 0] = period.split('-').map(Number);
  const paidOn = dollars ? dayText(new Date(year, month + 1, 25), { dateStyle: 'full' }) : '';
  const amount = dollars.toLocaleString('en-US', { style: 'currency', currency: 'USD' });
  return {
    value: `${period}-01`,
    label: dayText(new Date(year, month - 1), { month: 'long', year: 'numeric' }),
    html: `<dt>Minimum payout<dd>$100.00<dt>Payment date<dd>${paidOn}<dt>Payment amount<dd>${amount}`,
  };
}

// The figures stand in attributes, since a script's own text is part of the body's.
const SWITCH_MONTH = `<script>
  addEventListener('change', ({ target }) => {
    const [{ dataset: { html = '' }, text }] = target.selectedOptions;
    document.querySelector('h2').textContent = text;
    const figures = document.querySelector('dl');
    if (target.dataset.loading) figures.textContent = target.dataset.loading;
    setTimeout(() => { figures.innerHTML = html; }, Number(target.dataset.delay));
  });
</script>`;

function statementPage({ statements, delays, plays }: GettyState) {
  if (plays.noStatementList) return page('<title>Statement</title><p>Choose a contract first.</p>');
  const months = Object.entries(statements).sort().reverse().map(statementOf);
  const options = months.map(
    ({ value, label, html }) => `<option value="${value}" data-html="${html}">${label}`,
  );
  return page(`<title>Statement</title>${SWITCH_MONTH}
    <select id="statementPeriod" data-delay="${delays.statementMs}" data-loading="${plays.saysLoading ? 'Loading…' : ''}"><option value="">Select a period${options.join('')}</select>
    <h2>${months[0]?.label ?? ''}</h2><dl>${months[0]?.html ?? ''}</dl>`);
}

export const statementRoutes: Routes = {
  'GET /ui/account_manager': signedIn(({ query }, state) =>
    redirect(
      `${ACCOUNT_SITE}/sso?${new URLSearchParams({ path: query.path ?? '', ticket: ticketOf(state) })}`,
    ),
  ),
  'GET /sso': ({ query }) => redirect(`/${query.path}`, `account=${query.ticket}; Path=/; Secure; HttpOnly`),
  'GET /login': () =>
    page(
      `<title>Log in</title><a id="continue" href="${PORTAL}/ui/account_manager?path=Reports/Statement">Continue with ESP</a>`,
    ),
  'GET /Reports/Dashboard': onAccountSite((_, { plays }) =>
    page(`<title>Dashboard</title><a href="/Reports/Dashboard">Summary of downloads</a>
      <a id="statements" href="/Reports/Statement"> ${plays.noSummaryLink ? 'Übersicht' : 'Summary'} </a>`),
  ),
  'GET /Reports/Statement': onAccountSite((_, state) => statementPage(state)),
};
