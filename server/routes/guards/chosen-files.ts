import { basename, dirname } from 'node:path';
import type { Context, Next } from 'koa';
import { FILE_LEFT_CODE } from '../../../common/api-error';
import { isRecord } from '../../../common/json';
import { apiError } from '../../lib/http/api-error';
import { tellOfFiles } from '../../lib/http/file-news';
import { bodyOf } from '../../lib/http/request-body';
import { inTurns } from '../../lib/turns/in-turns';
import { followAtOnce } from '../../services/library/watch/file-changes';
import { findLeftPath } from '../../services/metadata/metadata-index';
import { broadcastFolderChanged } from '../../services/status-controller/broadcast';

/**
 * Between the choice of a file and the press that is meant for it, another file may have taken its name. A page that
 * says which files were chosen (`numbers`) has the whole request refused then. Without them, the path counts.
 */
export async function refuseLeftFiles(ctx: Context, next: Next): Promise<void> {
  const { numbers } = bodyOf(ctx);
  const left = isRecord(numbers) ? await findLeft(numbers) : undefined;
  if (left === undefined) return next();
  // The page may have missed the change, and would offer the old file again.
  tellOfFiles('files:came', [left]);
  broadcastFolderChanged(dirname(left));
  const name = basename(left);
  const message = `${name} was renamed, moved or deleted a moment ago. Choose it again.`;
  apiError(ctx, 409, FILE_LEFT_CODE, message, { params: { name } });
}

async function findLeft(numbers: Record<string, unknown>): Promise<string | undefined> {
  // What the press stores about a file that another program has just moved would keep away what is known of it.
  await followAtOnce(Object.keys(numbers));
  for await (const portion of inTurns(Object.entries(numbers))) {
    const left = findLeftPath(portion);
    if (left !== undefined) return left;
  }
  return undefined;
}
