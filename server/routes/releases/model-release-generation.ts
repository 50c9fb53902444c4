/*
 * Lets a browser write release documents in two steps. The prepare route checks the request and
 * hands out what prepareGeneration works out; the complete route then takes the list of documents
 * that were written and has them recorded. A third route only previews a file name. All of them
 * build their request with generationOf, which never fails, so bad input has to be refused before
 * or after it.
 */
import Router from '@koa/router';
import { isRecord } from '../../../common/json';
import type { CompleteAnswer, GenerationRequest, WrittenRelease } from '../../../common/releases/generation';
import { isReleaseDate } from '../../../common/releases/release-date';
import { bodyOf } from '../../lib/http/request-body';
import { textOf, writtenOf } from '../../lib/http/request-values';
import { completeGeneration, prepareGeneration, previewFilename } from '../../services/releases/generation';
import { getReleasesRoot } from '../../services/releases/model-release-paths';
import { NOT_A_SHOOT_DATE } from '../../services/releases/refusals';
import { forModel, LIBRARY, refuse } from './for-model';

export const modelReleaseGenerationRoutes = new Router(LIBRARY);

modelReleaseGenerationRoutes.get(
  '/filename',
  forModel((ctx, model) => {
    ctx.body = previewFilename(model, generationOf(ctx.query));
  }),
);

modelReleaseGenerationRoutes.post('/generate/prepare', (ctx) => {
  const body = bodyOf(ctx);
  // This looks at the raw body, because generationOf would turn something that is no list into an
  // empty one, and an unreadable id into NaN.
  if (!namesModels(body.modelIds)) return refuse(ctx, NOT_MODELS);
  const answer = prepareGeneration(generationOf(body));
  if ('error' in answer) return refuse(ctx, answer);
  ctx.body = answer;
});

modelReleaseGenerationRoutes.post('/generate/complete', (ctx) => {
  const body = bodyOf(ctx);
  if (!namesModels(body.modelIds)) return refuse(ctx, NOT_MODELS);
  const request = generationOf(body);
  if (!isReleaseDate(request.shootDate)) return refuse(ctx, { error: NOT_A_SHOOT_DATE });
  // Without the list nothing would be recorded, and that is no success.
  if (!Array.isArray(body.written)) return refuse(ctx, { error: 'The list of written documents is missing' });
  // Entries that are no records are dropped, not refused. If none is left, the empty list passes
  // the next check and is handed on as it is.
  const written = body.written.filter(isRecord);
  if (!namesModels(written.map(({ modelId }) => modelId))) return refuse(ctx, NOT_MODELS);
  // The ids were checked above, so the plain Number in writtenReleaseOf cannot give NaN here.
  completeGeneration({ ...request, written: written.map(writtenReleaseOf) });
  ctx.body = { ok: true, releasesRoot: getReleasesRoot() } satisfies CompleteAnswer;
});

const NOT_MODELS = { error: 'Name each model by its number' };

/** No list at all names none, which is refused in other words. */
function namesModels(ids: unknown = []): boolean {
  // Number('') is 0 and would pass for an integer, so anything falsy becomes NaN first. An empty
  // list passes, and so does undefined through the default, but null is refused.
  return Array.isArray(ids) && ids.every((id) => Number.isInteger(Number(writtenOf(id) || Number.NaN)));
}

function generationOf(values: Record<string, unknown>): GenerationRequest {
  // Repeated ids are dropped after the conversion, so [3, "3", 5] becomes [3, 5].
  return {
    modelIds: Array.isArray(values.modelIds) ? [...new Set(values.modelIds.map(Number))] : [],
    purpose: textOf(values.purpose),
    shootDate: textOf(values.shootDate),
    shootCountry: textOf(values.shootCountry),
    shootStateProvince: textOf(values.shootStateProvince),
    // It ends a file's name, so it is never taken as it comes.
    format: values.format === 'pdf' ? 'pdf' : 'jpg',
    preview: Boolean(values.preview),
  };
}

function writtenReleaseOf({ modelId, fileName }: Record<string, unknown>): WrittenRelease {
  return { modelId: Number(modelId), fileName: textOf(fileName) };
}
