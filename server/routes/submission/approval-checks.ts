import Router, { type RouterContext } from '@koa/router';
import { AGENCIES, agencyKey, type TrackedAgency } from '../../../common/agencies/agencies';
import { type ApprovalStopAnswer, isVerdict, type PageRange } from '../../../common/agencies/approvals';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textOf, writtenOf } from '../../lib/http/request-values';
import { setupSse } from '../../lib/http/sse-channel';
import { isAgencyEnabled } from '../../services/storage/settings';
import { loadAgency } from '../../submission/agencies';
import {
  abortApprovalRuns,
  approvalCheckStatus,
  followApprovalCheck,
  startApprovalCheck,
  startApprovalFetch,
} from '../../submission/checks/verdicts/approval-runs';
import { DEFAULT_PAGE_RANGE } from '../../submission/checks/verdicts/page-range';
import { inProfileFlow } from '../../submission/core/account';
import type { VerdictReaders } from '../../submission/core/verdict-readers';
import { forTrackedAgency, plainError, withPlainErrors } from './plain-answers';

export const VERDICT_NEEDED = "Body must include status: 'approved' | 'rejected'";

/** Reading the agencies' verdict lists. A start is answered with the run's own event stream. */
export const approvalCheckRoutes = new Router({ prefix: '/api/microstock' });

approvalCheckRoutes.get(
  '/getty/batch-page-count',
  withPlainErrors(async (ctx) => {
    const { batchOverview } = await loadVerdictReaders('getty');
    if (!batchOverview) throw new Error('There is no overview of the batches.');
    const overview = await inProfileFlow({ agency: 'getty', flow: 'batch-page-count' }, batchOverview);
    if ('signInError' in overview) return plainError(ctx, 401, overview.signInError);
    ctx.body = overview;
  }),
);

approvalCheckRoutes.post(
  '/:agency/check-approval',
  forTrackedAgency(async (ctx, agency) => {
    if (refuseDisabled(ctx, agency)) return;
    const body = bodyOf(ctx);
    const pages = [body.pages].flat().flatMap((page) => pageNumberOf(page) ?? []);
    const readers = await loadVerdictReaders(agency);
    startApprovalCheck({ agency, readers }, { maxPages: pageNumberOf(body.maxPages), pages }, setupSse(ctx));
  }),
);

approvalCheckRoutes.post(
  '/:agency/fetch-approval',
  forTrackedAgency(async (ctx, agency) => {
    if (refuseDisabled(ctx, agency)) return;
    const body = bodyOf(ctx);
    if (!isVerdict(body.status)) return plainError(ctx, 400, VERDICT_NEEDED);
    const readers = await loadVerdictReaders(agency);
    if (!readers.fetchList) {
      return plainError(
        ctx,
        400,
        `${AGENCIES[agency].name} has no list for one verdict. Use check-approval.`,
      );
    }
    startApprovalFetch({ agency, readers }, { verdict: body.status, range: rangeOf(body) }, setupSse(ctx));
  }),
);

approvalCheckRoutes.post(
  '/:agency/check-approval/stop',
  forTrackedAgency((ctx, agency) => {
    const aborted = abortApprovalRuns(agency, textOf(bodyOf(ctx).status));
    if (aborted.length === 0) return plainError(ctx, 404, `No approval check running for ${agency}.`);
    ctx.body = { success: true, aborted } satisfies ApprovalStopAnswer;
  }),
);

approvalCheckRoutes.get(
  '/:agency/check-approval/status',
  forTrackedAgency((ctx, agency) => {
    ctx.body = approvalCheckStatus(agency);
  }),
);

approvalCheckRoutes.get(
  '/:agency/check-approval/events',
  forTrackedAgency((ctx, agency) => followApprovalCheck(agency, setupSse(ctx))),
);

export async function loadVerdictReaders(agency: TrackedAgency): Promise<VerdictReaders> {
  const readers = await (await loadAgency(agency)).verdicts?.();
  if (!readers) throw new Error(`There is no way to read the verdicts of ${AGENCIES[agency].name}.`);
  return readers;
}

/** Whether it has answered. */
export function refuseDisabled(ctx: RouterContext, agency: TrackedAgency): boolean {
  if (isAgencyEnabled(agencyKey(agency))) return false;
  apiError(ctx, 409, 'AGENCY_DISABLED', `${agency} is disabled in Settings`);
  return true;
}

function rangeOf(body: Record<string, unknown>): PageRange | undefined {
  const [start, end] = [pageNumberOf(body.startPage), pageNumberOf(body.endPage)];
  if (!start && !end) return undefined;
  return { startPage: start ?? DEFAULT_PAGE_RANGE.startPage, endPage: end ?? DEFAULT_PAGE_RANGE.endPage };
}

function pageNumberOf(value: unknown): number | undefined {
  const number = Number(writtenOf(value));
  return Number.isInteger(number) && number >= 1 ? number : undefined;
}
