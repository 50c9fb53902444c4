import { stat } from 'node:fs/promises';
import Router from '@koa/router';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { copyFiles } from '../../services/library/files/file-copies';
import { REPLACEABLE_FIELDS, replaceInFolder } from '../../services/metadata/search-replace';
import { refuseOutsiders } from '../guards/workspace-guard';

export const folderToolRoutes = new Router();

folderToolRoutes.post('/api/files/copy', async (ctx) => {
  const body = bodyOf(ctx);
  const files = textListOf(body.files);
  const folder = textOf(body.targetFolder);
  if (!files?.length || !folder) {
    const message = "Missing 'files' or 'targetFolder' in body";
    return apiError(ctx, 400, 'files.missingFilesOrDestination', message);
  }
  if (refuseOutsiders(ctx, [folder])) return;
  const target = await stat(folder).catch(() => undefined);
  if (!target) return apiError(ctx, 400, 'folders.notFound', 'Target directory does not exist');
  if (!target.isDirectory()) return apiError(ctx, 400, 'folders.notDirectory', 'Target is not a directory');
  ctx.body = await copyFiles(files, folder);
});

folderToolRoutes.post('/api/metadata/search-replace', async (ctx) => {
  const { replace, caseSensitive, ...body } = bodyOf(ctx);
  const find = textOf(body.find);
  const folder = textOf(body.folder);
  const scope = textListOf(body.scope);
  if (!find || typeof replace !== 'string' || !scope?.length || !folder) {
    const message = "Missing 'find', 'replace', 'scope', or 'folder' in body";
    return apiError(ctx, 400, 'metadata.missingReplacement', message);
  }
  const unknown = scope.find((name) => !REPLACEABLE_FIELDS.some((field) => field === name));
  if (unknown !== undefined) return apiError(ctx, 400, 'metadata.invalidScope', `Invalid scope: ${unknown}`);
  if (refuseOutsiders(ctx, [folder])) return;

  const fields = REPLACEABLE_FIELDS.filter((field) => scope.includes(field));
  try {
    const updatedCount = await replaceInFolder(folder, {
      find,
      replace,
      fields,
      caseSensitive: caseSensitive === true,
    });
    ctx.body = { updatedCount };
  } catch (error) {
    apiError(ctx, 500, 'metadata.replaceFailed', errorText(error));
  }
});
