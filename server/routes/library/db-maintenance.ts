import Router from '@koa/router';
import { folderKey, isKeyAtOrUnder } from '../../../common/paths';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf } from '../../lib/http/request-values';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { purgeOrphanedRecords, scanOrphansGuarded } from '../../services/library/records/orphans';
import { listSourceRoots } from '../../services/sources/workspaces';
import { guardSources } from '../guards/source-guard';

/** Clears the index of files that are gone. A workspace that is only away never counts as gone. */
export const dbMaintenanceRoutes = new Router();

const TAG = 'db-maintenance';

dbMaintenanceRoutes.get('/api/db/orphan-scan', async (ctx) => {
  debugLog(TAG, 'Starting orphan scan…');
  try {
    const result = await scanOrphansGuarded();
    const { renameVictimsCleaned, groups, individualCount, skippedRoots } = result;
    const found = `${groups.length} groups, ${individualCount} individual orphans`;
    debugLog(
      TAG,
      `Scan complete: ${renameVictimsCleaned} rename victims cleaned, ${found}, ` +
        `${skippedRoots.length} unavailable root(s) skipped`,
    );
    ctx.body = result;
  } catch (error) {
    debugError(TAG, 'Orphan scan failed', error);
    apiError(ctx, 500, 'db.orphanScanFailed', 'Orphan scan failed');
  }
});

dbMaintenanceRoutes.post('/api/db/orphan-purge', async (ctx) => {
  const body = bodyOf(ctx);
  const prefixes = textListOf(body.prefixes) ?? [];
  const individualFiles = textListOf(body.individualFiles) ?? [];
  if (prefixes.length + individualFiles.length === 0) {
    const message = 'No prefixes or individualFiles provided';
    return apiError(ctx, 400, 'db.missingPurgeTargets', message);
  }
  const targets = [...prefixes.flatMap((prefix) => [prefix, ...workspacesBelow(prefix)]), ...individualFiles];
  if ((await guardSources(ctx, targets, { fresh: true, emptyIsAway: true })) === 'sent') return;

  debugLog(TAG, `Purging: ${prefixes.length} prefixes, ${individualFiles.length} individual files`);
  try {
    const result = purgeOrphanedRecords(prefixes, individualFiles);
    debugLog(TAG, `Purge complete: ${result.totalDeleted} records deleted`);
    ctx.body = result;
  } catch (error) {
    debugError(TAG, 'Orphan purge failed', error);
    apiError(ctx, 500, 'db.orphanPurgeFailed', 'Orphan purge failed');
  }
});

/** A folder that is gone may have held workspaces on a drive that is only unplugged. */
function workspacesBelow(folder: string): string[] {
  if (folder === '') return [];
  return listSourceRoots().filter((root) => isKeyAtOrUnder(folderKey(root), folderKey(folder)));
}
