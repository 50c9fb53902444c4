import { resolve } from 'node:path';
import Router from '@koa/router';
import type { Context } from 'koa';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { isPossiblePath, textOf } from '../../lib/http/request-values';
import { debugError } from '../../lib/logger/debug-log';
import { cleanName } from '../../lib/usable-names';
import {
  createFolder,
  deleteEmptyFolder,
  type FolderResult,
} from '../../services/library/folders/folder-edits';
import { countFolderFiles } from '../../services/library/folders/folder-lock';
import { moveFolder, renameFolder } from '../../services/library/folders/folder-transfer';
import { takeTypeOfParent } from '../../services/library/folders/folder-typing';
import { copyToClipboard } from '../../services/machine/clipboard';
import { showInFileManager } from '../../services/machine/file-manager';
import { holdsDataFolder } from '../../services/storage/data-folder';
import { sendDataFolderRefusal } from '../guards/data-folder-guard';
import { refuseStranger } from '../guards/strangers';
import { refuseOutsiders } from '../guards/workspace-guard';

export const folderOperationRoutes = new Router();

folderOperationRoutes.post('/api/folders/create', async (ctx) => {
  const [parent, name] = textsOf(ctx, 'parent', 'name');
  if (!parent || !name) {
    return apiError(ctx, 400, 'folders.missingParentOrName', "Missing 'parent' or 'name' in body");
  }
  if (refuseOutsiders(ctx, [parent], 'folders.outsideWorkspace')) return;
  const cleaned = cleanName(name);
  if (!cleaned) return refuseName(ctx);
  answer(ctx, await createFolder(parent, cleaned), (path) => ({ path, name: cleaned }));
});

folderOperationRoutes.post('/api/folders/delete', async (ctx) => {
  const [path] = textsOf(ctx, 'path');
  if (!path) return apiError(ctx, 400, 'folders.missingPath', "Missing 'path' in body");
  if (refuseOutsiders(ctx, [path], 'folders.outsideWorkspace')) return;
  answer(ctx, await deleteEmptyFolder(resolve(path)), () => ({ ok: true }));
});

folderOperationRoutes.post('/api/folders/move', async (ctx) => {
  const [source, destination] = textsOf(ctx, 'source', 'destination');
  if (!source || !destination) {
    return apiError(
      ctx,
      400,
      'folders.missingSourceOrDestination',
      "Missing 'source' or 'destination' in body",
    );
  }
  if (refuseOutsiders(ctx, [source, destination], 'folders.outsideWorkspace')) return;
  if (await holdsDataFolder(resolve(source))) return sendDataFolderRefusal(ctx);
  const result = await moveFolder(source, destination);
  // Here and not in the page, which may have been closed during a long move.
  const isTyped = !result.path || bodyOf(ctx).takeType !== true || (await takesType(result.path));
  const { isSourceLeft } = result;
  answer(ctx, result, (path) => ({ path, isSourceLeft, ...(!isTyped && { typeFailed: true }) }));
});

folderOperationRoutes.post('/api/folders/rename', async (ctx) => {
  const [source, name] = textsOf(ctx, 'source', 'name');
  if (!source || !name) {
    return apiError(ctx, 400, 'folders.missingSourceOrName', "Missing 'source' or 'name' in body");
  }
  const cleaned = cleanName(name).trim();
  if (!cleaned) return refuseName(ctx);
  if (refuseOutsiders(ctx, [source], 'folders.outsideWorkspace')) return;
  if (await holdsDataFolder(resolve(source))) return sendDataFolderRefusal(ctx);
  answer(ctx, await renameFolder(source, cleaned));
});

folderOperationRoutes.post('/api/folders/count', async (ctx) => {
  const [path] = textsOf(ctx, 'path');
  if (!path) return apiError(ctx, 400, 'folders.missingPath', "Missing 'path' in body");
  ctx.body = { count: await countFolderFiles(path) };
});

folderOperationRoutes.post('/api/open-in-explorer', async (ctx) => {
  const [path] = textsOf(ctx, 'path');
  if (!path) return apiError(ctx, 400, 'folders.missingPath', "Missing 'path' in request body");
  if (refuseStranger(ctx, 'open files on the computer that runs Corvalo')) return;
  if (!isPossiblePath(path)) return apiError(ctx, 400, 'folders.invalidPath', 'No folder can have this path');
  await showInFileManager(path, bodyOf(ctx).select === true);
  ctx.body = { ok: true };
});

folderOperationRoutes.post('/api/clipboard', async (ctx) => {
  const [text] = textsOf(ctx, 'text');
  if (!text) return apiError(ctx, 400, 'generic.missingField', "Missing 'text' in request body");
  if (refuseStranger(ctx, 'fill the clipboard of the computer that runs Corvalo')) return;
  try {
    await copyToClipboard(text);
    ctx.body = { ok: true };
  } catch (error) {
    apiError(ctx, 500, 'generic.serverError', errorText(error));
  }
});

/** The members of the body by name; empty texts for those that are no text. */
function textsOf(ctx: Context, ...names: string[]): string[] {
  const body = bodyOf(ctx);
  return names.map((name) => textOf(body[name]));
}

async function takesType(folder: string): Promise<boolean> {
  try {
    await takeTypeOfParent(folder);
    return true;
  } catch (error) {
    debugError('Folders', `"${folder}" was moved but keeps its type: ${errorText(error)}`);
    return false;
  }
}

function refuseName(ctx: Context): void {
  apiError(ctx, 400, 'folders.invalidName', 'Invalid folder name');
}

function answer(
  ctx: Context,
  { path, refusal }: FolderResult,
  success: (path: string) => object = (newPath) => ({ path: newPath }),
): void {
  if (refusal) apiError(ctx, refusal.status, refusal.code, refusal.message);
  else ctx.body = success(path);
}
