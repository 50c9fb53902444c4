import type { RouterContext, RouterMiddleware } from '@koa/router';
import { isTrackedAgency, type TrackedAgency } from '../../../common/agencies/agencies';
import { errorText } from '../../lib/error-text';
import { plainError } from '../../lib/http/plain-error';

/* The agencies' routes answer an error as a text, not in the envelope: the page shows it as it comes. */

export { plainError };

/** Answers whatever `handle` throws with 500 and its text. */
export function withPlainErrors(handle: (ctx: RouterContext) => unknown): RouterMiddleware {
  return async (ctx) => {
    try {
      await handle(ctx);
    } catch (error) {
      // A stream that has begun can take no other answer.
      if (ctx.headerSent) throw error;
      plainError(ctx, 500, errorText(error));
    }
  };
}

/** For a route with `:agency` in its path. */
export function forTrackedAgency(
  handle: (ctx: RouterContext, agency: TrackedAgency) => unknown,
): RouterMiddleware {
  return withPlainErrors((ctx) => {
    const { agency } = ctx.params;
    return isTrackedAgency(agency) ? handle(ctx, agency) : plainError(ctx, 400, `Invalid agency: ${agency}`);
  });
}
