import Router from '@koa/router';
import type { Context } from 'koa';
import { apiError } from '../lib/api-error';
import { errorText } from '../lib/error-text';
import { bodyOf } from '../lib/request-body';
import { textOf } from '../lib/request-values';
import { copyToClipboard } from '../services/library/clipboard';
import { showInFileManager } from '../services/library/file-manager';
import {
  cleanFolderName,
  createFolder,
  deleteEmptyFolder,
  type FolderResult,
} from '../services/library/folder-edits';
import { countFolderFiles } from '../services/library/folder-move';
import { moveFolder, renameFolder } from '../services/library/folder-transfer';
import { isInsideWorkspace } from '../services/library/workspace-path';

export const folderOperationRoutes = new Router();

folderOperationRoutes.post('/api/folders/create', async (ctx) => {
  const [parent, name] = textsOf(ctx, 'parent', 'name');
  if (!parent || !name) {
    return apiError(ctx, 400, 'folders.missingParentOrName', "Missing 'parent' or 'name' in body");
  }
  if (!areInLibrary(ctx, parent)) return;
  const cleaned = cleanFolderName(name);
  if (!cleaned) return refuseName(ctx);
  answer(ctx, await createFolder(parent, cleaned), (path) => ({ path, name: cleaned }));
});

folderOperationRoutes.post('/api/folders/delete', async (ctx) => {
  const [path] = textsOf(ctx, 'path');
  if (!path) return apiError(ctx, 400, 'folders.missingPath', "Missing 'path' in body");
  if (!areInLibrary(ctx, path)) return;
  answer(ctx, await deleteEmptyFolder(path), () => ({ ok: true }));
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
  if (!areInLibrary(ctx, source, destination)) return;
  answer(ctx, await moveFolder(source, destination));
});

folderOperationRoutes.post('/api/folders/rename', async (ctx) => {
  const [source, name] = textsOf(ctx, 'source', 'name');
  if (!source || !name) {
    return apiError(ctx, 400, 'folders.missingSourceOrName', "Missing 'source' or 'name' in body");
  }
  const cleaned = cleanFolderName(name).trim();
  if (!cleaned) return refuseName(ctx);
  if (!areInLibrary(ctx, source)) return;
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
  await showInFileManager(path, bodyOf(ctx).select === true);
  ctx.body = { ok: true };
});

folderOperationRoutes.post('/api/clipboard', async (ctx) => {
  const [text] = textsOf(ctx, 'text');
  if (!text) return apiError(ctx, 400, 'generic.missingField', "Missing 'text' in request body");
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

/** Answers the refusal itself. */
function areInLibrary(ctx: Context, ...paths: string[]): boolean {
  if (paths.every(isInsideWorkspace)) return true;
  apiError(ctx, 403, 'folders.outsideWorkspace', 'Path is not within a registered workspace');
  return false;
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
