/*
 * Serves the stored earnings and fetches new ones, either the live figures or the history. Both
 * fetching routes make one task per enabled agency, let the dispatcher run them, and then read the
 * stored earnings again for the answer. A failing agency is reported in its own result, while an
 * error outside the tasks turns into a 500 through failingAs.
 */
import Router, { type RouterContext, type RouterMiddleware } from '@koa/router';
import {
  AGENCY_KEYS,
  agencyKey,
  TRACKED_AGENCIES,
  type TrackedAgency,
} from '../../../common/agencies/agencies';
import type { BackfillAnswer, LiveFetchAnswer } from '../../../common/reports/earnings';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { textOf } from '../../lib/http/request-values';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { deleteFutureHistory, getEarningsPayload } from '../../services/reports/earnings-store';
import { getEnabledAgencies, isAgencyEnabled } from '../../services/storage/settings';
import { loadAgency } from '../../submission/agencies';
import {
  dispatchAgencyTasksInTurn,
  dispatchAgencyTasksParallel,
} from '../../submission/checks/earnings/dispatch';
import { backfillEarnings, EARNINGS_TAG, fetchLiveEarnings } from '../../submission/checks/earnings/tasks';
import type { EarningsSource } from '../../submission/core/earnings-source';

/** The two that fetch stay open until every agency is through, which may include a sign-in by the user. */
export const earningsReportRoutes = new Router();

/** Getty publishes nothing but monthly statements. They are read one by one, so it alone can be asked for some. */
const BY_STATEMENT: TrackedAgency = 'getty';

earningsReportRoutes.get(
  '/api/microstock/report/earnings',
  failingAs('EARNINGS_READ_FAILED', 'Failed to read earnings data', (ctx) => {
    // Purging comes before reading, so that the payload no longer holds the rows it removes.
    const purged = deleteFutureHistory();
    if (purged > 0) debugLog(EARNINGS_TAG, `Purged ${purged} future-dated history rows`);
    ctx.body = getEarningsPayload();
  }),
);

earningsReportRoutes.post(
  '/api/microstock/report/earnings/fetch-live',
  failingAs('EARNINGS_FETCH_FAILED', 'Failed to fetch live earnings', async (ctx) => {
    // Without the parameter this is a list with one empty text, which equals no agency key, so
    // nothing is skipped.
    const skipped = textOf(ctx.query.skip).split(',');
    // Each source is loaded inside run, so an agency that cannot be loaded fails in its own task
    // and not before the others have started.
    const fetchResults = await dispatchAgencyTasksParallel(
      enabledAgencies()
        .filter((id) => id !== BY_STATEMENT && !skipped.includes(agencyKey(id)))
        .map((id) => ({ agency: agencyKey(id), run: async () => fetchLiveEarnings(id, await sourceOf(id)) })),
    );
    ctx.body = { ...getEarningsPayload(), fetchResults } satisfies LiveFetchAnswer;
  }),
);

earningsReportRoutes.post(
  '/api/microstock/report/earnings/backfill',
  failingAs('EARNINGS_BACKFILL_FAILED', 'Failed to backfill earnings', async (ctx) => {
    const named = textOf(ctx.query.agency).toLowerCase();
    // No name leaves the key undefined, which stands for all enabled agencies below. Only a name
    // that matches nothing is refused.
    const key = AGENCY_KEYS.find((known) => known === named);
    if (named && !key) return apiError(ctx, 400, 'INVALID_AGENCY', `Unknown agency: ${named}`);
    // The task list holds enabled agencies only, so without this check a disabled one would get a
    // 200 with no results.
    if (key && !isAgencyEnabled(key))
      return apiError(ctx, 409, 'AGENCY_DISABLED', `${key} is disabled in Settings`);

    // "2026-03, 2026-04," gives two months. Without the parameter, the single empty text is
    // filtered out and the list is empty.
    const onlyPeriods = textOf(ctx.query.periods)
      .split(',')
      .map((period) => period.trim())
      .filter(Boolean);
    const backfillResults = await dispatchAgencyTasksInTurn(
      enabledAgencies()
        .filter((id) => !key || agencyKey(id) === key)
        .map((id) => ({
          agency: agencyKey(id),
          // Months are passed on for Getty alone; the others get no restriction, even if the query
          // names some.
          run: async () =>
            backfillEarnings(id, await sourceOf(id), id === BY_STATEMENT ? { onlyPeriods } : {}),
        })),
    );
    ctx.body = { ...getEarningsPayload(), backfillResults } satisfies BackfillAnswer;
  }),
);

function enabledAgencies(): TrackedAgency[] {
  const enabled = getEnabledAgencies();
  // Settings know an agency by its short key, which can differ from its id, so the id is
  // translated before comparing. The order is that of TRACKED_AGENCIES, whatever the settings say.
  return TRACKED_AGENCIES.filter((id) => enabled.includes(agencyKey(id)));
}

async function sourceOf(id: TrackedAgency): Promise<EarningsSource> {
  // An agency may lack an earnings function or get no source from it. Both cases end in the error
  // below, which becomes that agency's result.
  const source = await (await loadAgency(id)).earnings?.();
  if (!source) throw new Error(`There is no way to read the earnings of ${id}`);
  return source;
}

function failingAs(code: string, message: string, handle: (ctx: RouterContext) => unknown): RouterMiddleware {
  return async (ctx) => {
    try {
      // Without the await, an async handler's rejection would get past this catch. Handlers that
      // return at once work the same way.
      await handle(ctx);
    } catch (error) {
      // The cause goes to the log only; the client gets the fixed code and message.
      debugError(EARNINGS_TAG, message, errorText(error));
      apiError(ctx, 500, code, message);
    }
  };
}
