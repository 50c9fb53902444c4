import type { RouterContext, RouterMiddleware } from '@koa/router';
import type { Context } from 'koa';
import type { ReleaseRefusal } from '../../../common/releases/generation';
import type { ReleaseModel } from '../../../common/releases/models';
import { plainError } from '../../lib/http/plain-error';
import { getModel } from '../../services/releases/model-release-store';

export const LIBRARY = { prefix: '/api/model-releases' };

/** For a route that names a model by `:id` in its path, or by `modelId` in its query. */
export function forModel(handle: (ctx: RouterContext, model: ReleaseModel) => void): RouterMiddleware {
  return (ctx) => {
    const model = getModel(Number(ctx.params.id ?? ctx.query.modelId));
    return model ? handle(ctx, model) : plainError(ctx, 404, 'Model not found');
  };
}

export function refuse(ctx: Context, refusal: ReleaseRefusal): void {
  ctx.status = 400;
  ctx.body = refusal;
}
