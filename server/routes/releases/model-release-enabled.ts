/*
 * Switches one release on or off and answers with the record that comes back.
 */
import Router from '@koa/router';
import type { ReleaseAnswer } from '../../../common/releases/models';
import { plainError } from '../../lib/http/plain-error';
import { bodyOf } from '../../lib/http/request-body';
import { setReleaseEnabled } from '../../services/releases/model-release-records';
import { LIBRARY, refuse } from './for-model';

export const modelReleaseEnabledRoutes = new Router(LIBRARY);

modelReleaseEnabledRoutes.patch('/releases/:id', (ctx) => {
  const { enabled } = bodyOf(ctx);
  if (typeof enabled !== 'boolean') return refuse(ctx, { error: 'enabled must be true or false' });
  const id = Number(ctx.params.id);
  // Number reads the text of the path: "12" gives 12, while "abc", "1.5" and "0" never reach the
  // records and end in the same 404 as an unknown release.
  const release = Number.isInteger(id) && id > 0 ? setReleaseEnabled(id, enabled) : null;
  if (!release) return plainError(ctx, 404, 'Release not found');
  ctx.body = { release } satisfies ReleaseAnswer;
});
