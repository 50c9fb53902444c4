import type { RouterContext, RouterMiddleware } from '@koa/router';
import type { FtpDestination } from '../../../common/agencies/deliveries/destinations';
import { apiError } from '../../lib/http/api-error';
import { getDestination } from '../../submission/destinations/store';

/** A route about the destination that `:id` names. Nothing waits between reading it and `answer`. */
export function forDestination(
  answer: (ctx: RouterContext, destination: FtpDestination) => unknown,
): RouterMiddleware {
  return (ctx) => {
    const destination = getDestination(ctx.params.id ?? '');
    return destination
      ? answer(ctx, destination)
      : apiError(ctx, 404, 'not-found', 'No such FTP destination.');
  };
}
