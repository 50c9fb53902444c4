import Router from '@koa/router';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import {
  FOLDER_TYPES,
  type FolderType,
  readTypesWithSubfolders,
  setFolderType,
} from '../../services/library/folders/folder-typing';

export const folderFlagsRoutes = new Router();

folderFlagsRoutes.post('/api/folder-flags/batch', async (ctx) => {
  const { paths } = bodyOf(ctx);
  if (!Array.isArray(paths)) {
    return apiError(ctx, 400, 'folderFlags.missingPaths', "Missing 'paths' array in request body");
  }
  ctx.body = await readTypesWithSubfolders(paths.map(textOf).filter((path) => path !== ''));
});

folderFlagsRoutes.post('/api/folder-flags/set', async (ctx) => {
  const { path: pathValue, flag, value, recursive } = bodyOf(ctx);
  const path = textOf(pathValue);
  if (!path) return apiError(ctx, 400, 'folderFlags.missingPath', "Missing 'path' in request body");
  if (!isFolderType(flag)) {
    const message = `Invalid flag: ${textOf(flag)}. Use: ${FOLDER_TYPES.join(', ')}`;
    return apiError(ctx, 400, 'folderFlags.invalidFlag', message);
  }
  if (typeof value !== 'boolean') {
    return apiError(ctx, 400, 'folderFlags.missingValue', "Missing boolean 'value' in request body");
  }
  try {
    ctx.body = await setFolderType(path, flag, value, recursive !== false);
  } catch (error) {
    apiError(ctx, 500, 'folderFlags.setFailed', errorText(error));
  }
});

function isFolderType(flag: unknown): flag is FolderType {
  return FOLDER_TYPES.some((type) => type === flag);
}
