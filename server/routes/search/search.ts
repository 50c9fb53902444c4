import Router from '@koa/router';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { getLogger } from '../../lib/logger/registry';
import { searchFiles } from '../../services/search/quick-search';
import { checkFolderExistence } from '../../services/sources/scanner';
import { guardSource } from '../guards/source-guard';

/** The search box of the title bar. */
export const searchRoutes = new Router();

searchRoutes.get('/api/search', async (ctx) => {
  ctx.body = { results: await searchFiles(textOf(ctx.query.q).trim()) };
});

/** Results come from the index, so whoever opens a folder of them asks here what is still on the disk. */
export const searchExistenceRoutes = new Router();

searchExistenceRoutes.post('/api/search/folder-existence', async (ctx) => {
  const body = bodyOf(ctx);
  const folder = textOf(body.folder);
  if (!folder.trim()) return apiError(ctx, 400, 'search.missingFolder', "Missing 'folder' in request body");
  const files = body.files === undefined ? [] : textListOf(body.files);
  if (!files) return apiError(ctx, 400, 'search.invalidFiles', "'files' must be an array of strings");
  // An unplugged drive must not look like a folder that was deleted.
  if ((await guardSource(ctx, folder, { fresh: true, emptyIsAway: true })) === 'sent') return;
  try {
    ctx.body = await checkFolderExistence(folder, files);
  } catch (error) {
    const message = 'Folder existence check failed';
    getLogger('files').error(message, { op: 'search-existence', error });
    apiError(ctx, 500, 'search.existenceCheckFailed', message);
  }
});
