import { resolve } from 'node:path';
import Router from '@koa/router';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { plainError } from '../../lib/http/plain-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { debugError } from '../../lib/logger/debug-log';
import { picturesIn } from '../../services/metadata/search-replace';
import { folderExists } from '../../services/sources/scanner';
import { isInsideWorkspace } from '../../services/sources/workspace-path';
import { getDb } from '../../services/storage/database';
import { safeCsvBase } from '../../submission/csv/csv-file-names';
import { OUTSIDE_WORKSPACE } from '../guards/workspace-guard';

export const csvExportRoutes = new Router();

csvExportRoutes.post('/api/metadata/export-agency-csvs', async (ctx) => {
  const body = bodyOf(ctx);
  const folder = textOf(body.folder);
  const files = textListOf(body.files);
  const agencies = textListOf(body.agencies);
  if (!folder) return apiError(ctx, 400, 'MISSING_FOLDER', "'folder' is required");
  if (!files?.length) return apiError(ctx, 400, 'EMPTY_SELECTION', 'Select at least one file to export.');
  if (!isInsideWorkspace(folder)) return apiError(ctx, 400, 'OUTSIDE_WORKSPACE', OUTSIDE_WORKSPACE);
  // Taken for "all", it would replace files that nobody asked for.
  if (body.agencies !== undefined && !agencies) {
    return apiError(ctx, 400, 'INVALID_AGENCIES', "'agencies' must be a list of agency keys");
  }
  try {
    // Another program may have renamed it a moment ago.
    if (!(await folderExists(folder))) throw new Error('Folder not found');
    const { writeAgencyCsvsToFolder } = await import('../../submission/csv/agency-csv-export');
    ctx.body = await writeAgencyCsvsToFolder(resolve(folder), files, getDb(), agencies);
  } catch (error) {
    debugError('tools', 'export-agency-csvs failed', error);
    apiError(ctx, 500, 'EXPORT_FAILED', errorText(error));
  }
});

csvExportRoutes.get('/api/metadata/export-csv', async (ctx) => {
  const folder = textOf(ctx.query.folder);
  const files = textOf(ctx.query.files);
  if (!folder && !files) return plainError(ctx, 400, "Missing 'folder' or 'files' query parameter");
  if (!files && !isInsideWorkspace(folder)) return plainError(ctx, 400, OUTSIDE_WORKSPACE);
  try {
    const paths = files ? splitPaths(files) : await picturesIn(resolve(folder));
    if (paths.length === 0) return plainError(ctx, 400, 'No image files found');
    const { buildMetadataDownload } = await import('../../submission/csv/metadata-download');
    ctx.body = buildMetadataDownload(getDb(), paths);
    ctx.set('Content-Type', 'text/csv; charset=utf-8');
    ctx.set(
      'Content-Disposition',
      `attachment; filename="${folder ? safeCsvBase(folder) : 'export'}_metadata.csv"`,
    );
  } catch (error) {
    plainError(ctx, 500, errorText(error));
  }
});

function splitPaths(list: string): string[] {
  return list
    .split(',')
    .map((path) => path.trim())
    .filter((path) => path !== '');
}
