import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import Router from '@koa/router';
import { errorText } from '../../lib/error-text';
import { plainError } from '../../lib/http/plain-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { copyFiles } from '../../services/library/files/file-copies';
import { REPLACEABLE_FIELDS, replaceInFolder } from '../../services/metadata/search-replace';
import { isInsideWorkspace } from '../../services/sources/workspace-path';
import { OUTSIDE_WORKSPACE } from '../guards/workspace-guard';

export const folderToolRoutes = new Router();

folderToolRoutes.post('/api/files/copy', async (ctx) => {
  const body = bodyOf(ctx);
  const files = textListOf(body.files);
  const folder = textOf(body.targetFolder);
  if (!files?.length || !folder) return plainError(ctx, 400, "Missing 'files' or 'targetFolder' in body");
  if (!isInsideWorkspace(folder)) return plainError(ctx, 400, OUTSIDE_WORKSPACE);
  const target = await stat(resolve(folder)).catch(() => undefined);
  if (!target) return plainError(ctx, 400, 'Target directory does not exist');
  if (!target.isDirectory()) return plainError(ctx, 400, 'Target is not a directory');
  ctx.body = await copyFiles(files, folder);
});

folderToolRoutes.post('/api/metadata/search-replace', async (ctx) => {
  const { replace, caseSensitive, ...body } = bodyOf(ctx);
  const find = textOf(body.find);
  const folder = textOf(body.folder);
  const scope = textListOf(body.scope);
  if (!find || typeof replace !== 'string' || !scope?.length || !folder) {
    return plainError(ctx, 400, "Missing 'find', 'replace', 'scope', or 'folder' in body");
  }
  const unknown = scope.find((name) => !REPLACEABLE_FIELDS.some((field) => field === name));
  if (unknown !== undefined) return plainError(ctx, 400, `Invalid scope: ${unknown}`);
  if (!isInsideWorkspace(folder)) return plainError(ctx, 400, OUTSIDE_WORKSPACE);

  const fields = REPLACEABLE_FIELDS.filter((field) => scope.includes(field));
  try {
    const updatedCount = await replaceInFolder(resolve(folder), {
      find,
      replace,
      fields,
      caseSensitive: caseSensitive === true,
    });
    ctx.body = { updatedCount };
  } catch (error) {
    plainError(ctx, 500, errorText(error));
  }
});
