import { isAbsolute, resolve } from 'node:path';
import Router from '@koa/router';
import type { Context } from 'koa';
import { isUntrackedAgency, UNTRACKED_AGENCIES } from '../../../common/agencies/agencies';
import {
  MAX_UNTRACKED_UPLOAD_FILES as MAX_FILES,
  type UploadMarkAction,
  type UploadMarkAnswer,
} from '../../../common/agencies/deliveries/untracked';
import { distinctPaths } from '../../../common/paths';
import { errorText } from '../../lib/error-text';
import { plainError } from '../../lib/http/plain-error';
import { bodyOf } from '../../lib/http/request-body';
import { getLogger } from '../../lib/logger/registry';
import { collectMediaFilesRecursive } from '../../services/sources/scanner';
import {
  broadcastFoldersOf,
  DESTINATION_KEY_PREFIX,
  deleteUntrackedUploads,
  insertUntrackedUploads,
} from '../../services/status-controller/upload-records';
import { getDb } from '../../services/storage/database';
import { getDestination } from '../../submission/destinations/store';

const INVALID_AGENCY = `Invalid agency: expected ${UNTRACKED_AGENCIES.join(', ')} or an existing FTP destination.`;

/** "Mark as Uploaded" and "Clear Uploaded". */
export const untrackedUploadsRoutes = new Router();

// The files need not exist: their drive may not be connected.
untrackedUploadsRoutes.post('/api/untracked-uploads/files', (ctx) => {
  const mark = markOf(ctx);
  if (!mark) return;
  const paths = normaliseFiles(bodyOf(ctx).files);
  if (paths) applyAction(ctx, mark, paths);
  else plainError(ctx, 400, `'files' must be a non-empty array of at most ${MAX_FILES} absolute paths.`);
});

untrackedUploadsRoutes.post('/api/untracked-uploads/folder', async (ctx) => {
  if (!markOf(ctx)) return;
  const { folder } = bodyOf(ctx);
  if (!isAbsolutePath(folder)) return plainError(ctx, 400, "'folder' must be an absolute path.");
  const paths = await collectMediaFilesRecursive(resolve(folder));
  // Asked again: the destination may have been deleted during the walk.
  const mark = markOf(ctx);
  if (!mark) return;
  if (paths.length > MAX_FILES) plainError(ctx, 400, `The folder holds more than ${MAX_FILES} media files.`);
  else if (paths.length === 0) ctx.body = { succeeded: 0 } satisfies UploadMarkAnswer;
  else applyAction(ctx, mark, paths);
});

interface Mark {
  key: string;
  action: UploadMarkAction;
}

/** Answers the refusal when there is none. */
function markOf(ctx: Context): Mark | undefined {
  const { agency, action } = bodyOf(ctx);
  const key = recordKeyOf(agency);
  if (key && isAction(action)) return { key, action };
  plainError(ctx, 400, key ? 'Invalid action: expected mark or clear.' : INVALID_AGENCY);
}

function recordKeyOf(value: unknown): string | undefined {
  if (isUntrackedAgency(value)) return value;
  if (typeof value !== 'string' || !value.startsWith(DESTINATION_KEY_PREFIX)) return undefined;
  return getDestination(value.slice(DESTINATION_KEY_PREFIX.length)) ? value : undefined;
}

function isAction(value: unknown): value is UploadMarkAction {
  return value === 'mark' || value === 'clear';
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && isAbsolute(value);
}

function normaliseFiles(files: unknown): string[] | undefined {
  if (!Array.isArray(files) || files.length === 0 || files.length > MAX_FILES) return undefined;
  return files.every(isAbsolutePath) ? files.map((path) => resolve(path)) : undefined;
}

function applyAction(ctx: Context, { key, action }: Mark, all: readonly string[]): void {
  const log = getLogger(isUntrackedAgency(key) ? key : 'ftp-destinations');
  const paths = distinctPaths(all);
  try {
    const changed =
      action === 'mark'
        ? insertUntrackedUploads(getDb(), key, paths, 'manual')
        : deleteUntrackedUploads(getDb(), key, paths);
    log.info(`manual ${action} uploaded (${key}): ${paths.length} file(s), ${changed.length} changed`);
    broadcastFoldersOf(changed);
    ctx.body = { succeeded: paths.length } satisfies UploadMarkAnswer;
  } catch (error) {
    log.error(`manual ${action} uploaded failed for ${paths.length} file(s): ${errorText(error)}`);
    plainError(ctx, 500, 'Could not update the uploaded record.');
  }
}
