import Router, { type RouterContext } from '@koa/router';
import { isTrackedAgency } from '../../../common/agencies/agencies';
import type { SubmitLimitStatus } from '../../../common/agencies/preflight';
import type { ReportMediaType } from '../../../common/reports/report';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { debugError } from '../../lib/logger/debug-log';
import { getQuotaStatus } from '../../services/reports/shutterstock-quota-store';
import { getRecentLimitHits } from '../../services/schedule/submission-history';
import { probeChromeLaunch, readProbeResult } from '../../submission/browser/chrome/launch-probe';
import {
  checkVideoDurations,
  filesWithoutCategory,
  filesWithoutShootDate,
  findSound,
} from '../../submission/core/files/preflight';
import { plainError, withPlainErrors } from './plain-answers';

/** Questions before a submission. None of them starts or blocks one. */
export const preflightRoutes = new Router();

const FILES_BODY = 'Request body must be { files: string[] }';
const DURATION_BODY = 'Request body must be { agency: "adobe"|"shutterstock"|"getty", files: string[] }';

preflightRoutes.post('/api/getty/preflight', async (ctx) => {
  const files = filesOf(ctx);
  if (!files) return apiError(ctx, 400, 'gettyPreflight.invalidBody', FILES_BODY);
  try {
    ctx.body = { missing: await filesWithoutShootDate(files) };
  } catch (error) {
    apiError(ctx, 500, 'gettyPreflight.resolveFailed', errorText(error) || 'Unknown error');
  }
});

preflightRoutes.post('/api/shutterstock/preflight', async (ctx) => {
  const files = filesOf(ctx);
  if (!files) return apiError(ctx, 400, 'shutterstockPreflight.invalidBody', FILES_BODY);
  ctx.body = { missing: await filesWithoutCategory(files, filesOf(ctx, 'toDescribe')) };
});

preflightRoutes.post('/api/submission/audio-preflight', async (ctx) => {
  const files = filesOf(ctx);
  if (!files) return apiError(ctx, 400, 'audioPreflight.invalidBody', FILES_BODY);
  ctx.body = await findSound(files);
});

preflightRoutes.post('/api/submission/video-duration-preflight', async (ctx) => {
  const files = filesOf(ctx);
  const { agency } = bodyOf(ctx);
  if (!files || !isTrackedAgency(agency)) {
    return apiError(ctx, 400, 'videoDurationPreflight.invalidBody', DURATION_BODY);
  }
  ctx.body = await checkVideoDurations(agency, files);
});

preflightRoutes.get('/api/submission/chrome-preflight', (ctx) => {
  try {
    ctx.body = readProbeResult();
  } catch (error) {
    debugError('chrome-preflight', 'Reading the Chrome pre-flight result failed', error);
    apiError(ctx, 500, 'submission.chromePreflightReadFailed', 'Could not read the Chrome permission check');
  }
});

// Forced, so that macOS asks for its permission while the user is in the settings, and not in the middle of a run.
preflightRoutes.post('/api/submission/chrome-preflight', async (ctx) => {
  try {
    ctx.body = await probeChromeLaunch(true);
  } catch (error) {
    debugError('chrome-preflight', 'Chrome pre-flight probe failed unexpectedly', error);
    apiError(ctx, 500, 'submission.chromePreflightFailed', 'The Chrome permission check could not run');
  }
});

preflightRoutes.get(
  '/api/microstock/limit-status',
  withPlainErrors((ctx) => {
    const { agency } = ctx.query;
    if (agency !== 'adobe' && agency !== 'shutterstock') return plainError(ctx, 400, 'Unsupported agency');
    const now = new Date();
    const figures = (mediaType: ReportMediaType) => {
      const { used, cap, remaining } = getQuotaStatus(mediaType, now);
      return { used, cap, remaining };
    };
    ctx.body = {
      limits: getRecentLimitHits(agency, now),
      ...(agency === 'shutterstock' && { quota: { photo: figures('photo'), video: figures('video') } }),
    } satisfies SubmitLimitStatus;
  }),
);

function filesOf(ctx: RouterContext, field = 'files'): string[] | undefined {
  const files = bodyOf(ctx)[field];
  return Array.isArray(files) ? files.filter((entry) => typeof entry === 'string') : undefined;
}
