import Router from '@koa/router';
import { parseContentTypeOverride } from '../../../common/agencies/content-type';
import type { CaptchaSolution } from '../../../common/jobs/pipeline';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { setupSse } from '../../lib/http/sse-channel';
import { answerCaptcha } from '../../submission/core/human-check';
import {
  followPipeline,
  isPipelineActive,
  startPipeline,
  startRefusal,
  stopPipelineDirect,
} from '../../submission/core/pipeline-runs';
import { forTrackedAgency, plainError } from './plain-answers';

/** The runs to the tracked agencies, as the page starts and follows them. */
export const pipelineRoutes = new Router();

// The answer is the run's own event stream. A client that leaves it does not stop the run.
pipelineRoutes.post(
  '/api/microstock/:agency/pipeline/start',
  forTrackedAgency((ctx, agency) => {
    const refusal = startRefusal(agency);
    if (refusal?.kind === 'disabled') return apiError(ctx, 409, 'AGENCY_DISABLED', refusal.text);
    if (refusal) return plainError(ctx, 409, refusal.text);

    const body = bodyOf(ctx);
    const folder = textOf(body.folder);
    if (!folder) return plainError(ctx, 400, "Missing 'folder' in request body.");
    const override = parseContentTypeOverride(agency, body.contentTypeOverride);
    if (!override.ok) return plainError(ctx, 400, override.error);
    // Taken for no list, it would send the whole folder.
    const files = textListOf(body.files ?? []);
    if (!files) return plainError(ctx, 400, "'files' must be an array of strings.");

    const request = { ...body, folder, files, contentTypeOverride: override.pick };
    startPipeline(agency, request, textOf(body._stepId) || undefined);
    followPipeline(agency, setupSse(ctx));
  }),
);

pipelineRoutes.post(
  '/api/microstock/:agency/pipeline/stop',
  forTrackedAgency((ctx, agency) => {
    if (!stopPipelineDirect(agency)) return plainError(ctx, 404, `No running pipeline for ${agency}.`);
    ctx.body = { success: true };
  }),
);

pipelineRoutes.get(
  '/api/microstock/:agency/pipeline/status',
  forTrackedAgency((ctx, agency) => {
    ctx.body = { running: isPipelineActive(agency) };
  }),
);

pipelineRoutes.get(
  '/api/microstock/:agency/pipeline/events',
  forTrackedAgency((ctx, agency) => followPipeline(agency, setupSse(ctx))),
);

pipelineRoutes.post('/api/captcha/solve', (ctx) => {
  const solution = solutionOf(bodyOf(ctx));
  if (!solution) return plainError(ctx, 400, "type must be 'image-select' or 'caption'");
  if (!answerCaptcha(solution)) return plainError(ctx, 404, 'No pending CAPTCHA to solve');
  ctx.body = { ok: true };
});

function solutionOf({ type, indices, text }: Record<string, unknown>): CaptchaSolution | undefined {
  if (type === 'caption') return textOf(text) ? { type, text: textOf(text) } : { type };
  if (type !== 'image-select') return undefined;
  return Array.isArray(indices) ? { type, indices: indices.filter(Number.isInteger) } : { type };
}
