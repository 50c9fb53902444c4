import Router from '@koa/router';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { type StatusWriteAnswer, SUBMITTED_RANK } from '../../../common/agencies/statuses';
import { errorText } from '../../lib/error-text';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { getLogger } from '../../lib/logger/registry';
import { inTurns } from '../../lib/turns/in-turns';
import { lookAtClips } from '../../services/library/watch/backfill';
import { folderExists } from '../../services/sources/scanner';
import {
  clearStatus,
  clearStatusAsync,
  setStatus,
  setStatusAsync,
  statusRank,
  storeReadOf,
} from '../../services/status-controller';
import { collectImagesRecursive } from '../../submission/core/files/collect-images';
import { readFolderStatus } from './folder-status';
import { forTrackedAgency, plainError } from './plain-answers';

/** Reading and correcting by hand what an agency has of the user's files. */
export const fileStatusRoutes = new Router({ prefix: '/api/microstock' });

fileStatusRoutes.get(
  '/:agency/folder-status',
  forTrackedAgency(async (ctx, agency) => {
    const folder = textOf(ctx.query.folder);
    if (!folder) return plainError(ctx, 400, "Missing 'folder' query parameter.");
    if (!(await folderExists(folder))) return plainError(ctx, 404, 'Folder not found.');
    ctx.body = await readFolderStatus(agency, folder);
  }),
);

const STORED_STATUSES = new Map<unknown, string>([
  ['submitted', 'submitted'],
  ['completed', 'submitted'],
  ['uploaded', 'uploaded'],
  ['failed', 'failed'],
]);

fileStatusRoutes.post(
  '/:agency/set-status',
  forTrackedAgency((ctx, agency) => {
    const { files, status } = bodyOf(ctx);
    const paths = textListOf(files);
    if (!paths?.length) return plainError(ctx, 400, "Missing or empty 'files' array.");
    const stored = STORED_STATUSES.get(status);
    if (!stored && status !== 'clear') {
      const asked = typeof status === 'string' ? status : JSON.stringify(status);
      return plainError(ctx, 400, `Invalid status: ${asked}. Use 'submitted', 'uploaded', or 'clear'.`);
    }
    const marked = stored === 'submitted' ? notYetSubmitted(agency, paths) : paths;
    const succeeded = stored ? setStatus(agency, marked, stored) : clearStatus(agency, paths);
    if (stored) void lookAtClips(paths);
    ctx.body = { succeeded } satisfies StatusWriteAnswer;
  }),
);

fileStatusRoutes.post(
  '/:agency/batch-set-submitted',
  forWholeTree('set-submitted', async (agency, paths) => {
    const marked: string[] = [];
    for await (const slice of inTurns(paths)) marked.push(...notYetSubmitted(agency, slice));
    // Nobody may ever have opened their folder, and copies are known by when their clip was made.
    void lookAtClips(paths);
    return setStatusAsync(agency, marked, 'submitted');
  }),
);

fileStatusRoutes.post('/:agency/batch-clear', forWholeTree('clear', clearStatusAsync));

/** Marked once more, the others would count as submitted today. */
function notYetSubmitted(agency: TrackedAgency, paths: readonly string[]): string[] {
  const stored = storeReadOf(agency).getStatusForFiles(paths);
  return paths.filter((path) => statusRank(stored.get(path)?.status) !== SUBMITTED_RANK);
}

/** Writes for all photos and videos in a folder and below it. */
function forWholeTree(action: string, write: (agency: TrackedAgency, paths: string[]) => Promise<number>) {
  return forTrackedAgency(async (ctx, agency) => {
    const folder = textOf(bodyOf(ctx).folder);
    if (!(await folderExists(folder))) return plainError(ctx, 400, "Missing or invalid 'folder'.");
    const log = getLogger(agency);
    try {
      const paths = await collectImagesRecursive(folder);
      log.info(`${agency} ${action}: ${paths.length} images in ${folder}`);
      ctx.body = { succeeded: await write(agency, paths), failed: 0 } satisfies StatusWriteAnswer;
    } catch (error) {
      log.error(`${agency} ${action} failed: ${errorText(error)}`);
      plainError(ctx, 500, errorText(error));
    }
  });
}
