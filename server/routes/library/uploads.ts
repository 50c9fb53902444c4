import { stat } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import Router from '@koa/router';
import type { Context } from 'koa';
import { apiError } from '../../lib/http/api-error';
import { isLoopback } from '../../lib/http/loopback';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { debugLog } from '../../lib/logger/debug-log';
import { duplicateAction, importFiles } from '../../services/library/files/file-import';
import { copyFile, moveUpload } from '../../services/library/files/file-transfer';
import { discardUpload, receiveUpload, type UploadForm } from '../../services/library/files/upload-form';
import { pickFiles } from '../../services/machine/file-picker';
import { refuseDataFolder } from '../guards/data-folder-guard';
import { refuseStranger } from '../guards/strangers';
import { refuseOutsiders } from '../guards/workspace-guard';

export const uploadRoutes = new Router();

uploadRoutes.post('/api/files/upload', async (ctx) => {
  const form = await formOf(ctx);
  try {
    const destination = form.fields.get('destination');
    if (!destination) return apiError(ctx, 400, 'files.missingDestination', "Missing 'destination' in body");
    if (form.files.length === 0) return apiError(ctx, 400, 'files.noFilesProvided', 'No files provided');
    if (await refuseDestination(ctx, destination)) return;
    const action = duplicateAction(form.fields.get('duplicateAction'));
    ctx.body = await importFiles(form.files, destination, action, moveUpload);
  } finally {
    await discardUpload(form);
  }
});

uploadRoutes.get('/api/pick-files', async (ctx) => {
  if (refuseStranger(ctx, 'open file dialogs on the computer that runs Corvalo')) return;
  const paths = await pickFiles();
  ctx.body = paths === 'no picker' ? { paths: [], hasPicker: false } : { paths };
});

uploadRoutes.post('/api/files/import-local', async (ctx) => {
  // It copies any file of this computer to where a browser can fetch it: only for who sits in front of it.
  if (!isLoopback(ctx)) {
    return apiError(ctx, 403, 'files.localOnly', 'Files can be imported by path on this computer only');
  }
  const body = bodyOf(ctx);
  const paths = textListOf(body.paths);
  const destination = textOf(body.destination);
  if (!paths?.length || !destination) {
    return apiError(ctx, 400, 'files.missingPathsOrDestination', "Missing 'paths' or 'destination'");
  }
  if (await refuseDestination(ctx, destination)) return;

  const files = paths.map((path) => ({ name: basename(path), path }));
  const result = await importFiles(files, destination, duplicateAction(body.duplicateAction), copyFile);
  const { saved, skipped, errors } = result;
  const counts = `${saved.length} saved, ${skipped.length} skipped, ${errors.length} errors`;
  debugLog('files', `import-local: ${counts} → ${destination}`);
  ctx.body = result;
});

async function formOf(ctx: Context): Promise<UploadForm> {
  if (/^multipart\/form-data\b/i.test(ctx.get('Content-Type'))) return receiveUpload(ctx.req);
  return { fields: new Map([['destination', textOf(bodyOf(ctx).destination)]]), files: [] };
}

/** Answers the refusal when the folder cannot take files. */
async function refuseDestination(ctx: Context, destination: string): Promise<boolean> {
  // The fields of an upload are not known before its route has read them.
  if (refuseOutsiders(ctx, [destination]) || (await refuseDataFolder(ctx, [destination]))) return true;
  const stats = await stat(resolve(destination)).catch(() => undefined);
  if (stats?.isDirectory()) return false;
  if (stats) apiError(ctx, 400, 'folders.notDirectory', 'Destination is not a directory');
  else apiError(ctx, 400, 'files.destinationNotExists', 'Destination directory does not exist');
  return true;
}
