import { isAbsolute } from 'node:path';
import Router, { type RouterContext } from '@koa/router';
import { AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import {
  MAX_REFRESH_FILES,
  PROFILE_BUSY_CODES,
  type StatusRefreshCount,
  type StatusRefreshTarget,
} from '../../../common/agencies/status-refresh';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { hasClosed } from '../../lib/http/sse-channel';
import { debugLog } from '../../lib/logger/debug-log';
import { folderExists } from '../../services/sources/scanner';
import { isProfileLockHeld } from '../../submission/browser/profile-lock';
import { PROFILE_DIRS } from '../../submission/browser/profiles';
import { pathsOfTarget, selectItemsToRefresh } from '../../submission/checks/verdicts/refresh-selection';
import { refreshStatus } from '../../submission/checks/verdicts/status-refresh';
import { LOG_TAGS } from '../../submission/core/run-log';
import { loadVerdictReaders, refuseDisabled } from './approval-checks';
import { forTrackedAgency, plainError } from './plain-answers';

type Parsed = StatusRefreshTarget | { refusal: string };

/** "Update status". The page asks for the count, has it confirmed, and then waits for the run, hours if need be. */
export const statusRefreshRoutes = new Router({ prefix: '/api/microstock' });

statusRefreshRoutes.get(
  '/:agency/folder-status-refresh/count',
  forTrackedAgency(async (ctx, agency) => answerCount(ctx, agency, await parseFolder(ctx.query.folder))),
);

statusRefreshRoutes.post(
  '/:agency/folder-status-refresh/count',
  forTrackedAgency(async (ctx, agency) => answerCount(ctx, agency, await parseTarget(bodyOf(ctx)))),
);

statusRefreshRoutes.post(
  '/:agency/folder-status-refresh',
  forTrackedAgency(async (ctx, agency) => {
    const target = await parseTarget(bodyOf(ctx));
    if ('refusal' in target) return plainError(ctx, 400, target.refusal);
    if (refuseDisabled(ctx, agency)) return;
    const [{ refresher }, paths] = await Promise.all([loadVerdictReaders(agency), pathsOfTarget(target)]);
    if (hasClosed(ctx)) return;

    // Nothing may be awaited from here until the run has the lock, or two runs would count the same verdicts.
    const items = selectItemsToRefresh(agency, refresher, paths);
    if (isProfileLockHeld(PROFILE_DIRS[agency])) {
      const message = `${AGENCIES[agency].shortName} is busy with another job. Try again when it finishes.`;
      return apiError(ctx, 409, PROFILE_BUSY_CODES[agency], message);
    }
    const client = new AbortController();
    ctx.res.once('close', () => client.abort());
    const where = 'folder' in target ? `in ${target.folder}` : `for ${target.files.length} selected files`;
    debugLog(LOG_TAGS[agency], `folder-status-refresh: ${items.length} ids ${where}`);
    ctx.body = await refreshStatus({ agency, refresher, items, signal: client.signal });
  }),
);

async function answerCount(ctx: RouterContext, agency: TrackedAgency, target: Parsed): Promise<void> {
  if ('refusal' in target) return plainError(ctx, 400, target.refusal);
  const [{ refresher }, paths] = await Promise.all([loadVerdictReaders(agency), pathsOfTarget(target)]);
  ctx.body = { count: selectItemsToRefresh(agency, refresher, paths).length } satisfies StatusRefreshCount;
}

async function parseTarget({ folder = null, files = null }: Record<string, unknown>): Promise<Parsed> {
  if ((folder === null) === (files === null)) return { refusal: 'send exactly one of folder or files' };
  if (files === null) return parseFolder(folder);
  if (Array.isArray(files) && files.length > MAX_REFRESH_FILES) {
    return { refusal: `files may list at most ${MAX_REFRESH_FILES} paths` };
  }
  const paths = textListOf(files);
  return paths?.length && paths.every((path) => isAbsolute(path))
    ? { files: [...new Set(paths)] }
    : { refusal: 'files must be a non-empty array of absolute paths' };
}

async function parseFolder(value: unknown): Promise<Parsed> {
  const folder = textOf(value);
  return isAbsolute(folder) && (await folderExists(folder))
    ? { folder }
    : { refusal: 'folder must be the absolute path of an existing directory' };
}
