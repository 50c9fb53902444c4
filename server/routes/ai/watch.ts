import Router from '@koa/router';
import type { Context } from 'koa';
import {
  isWatching,
  mapStepEventToWatchEvent,
  startWatching,
  stopAllWatchers,
  stopWatching,
} from '../../ai/batch/watch';
import { plainError } from '../../lib/http/plain-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { setupSse } from '../../lib/http/sse-channel';
import { getLogger } from '../../lib/logger/registry';
import { subscribeToStepEvents } from '../../services/job-coordinator';
import { folderExists } from '../../services/sources/scanner';
import { checkSourcesFor, firstUnavailable } from '../../services/sources/source-probe';
import { resolveSourceRoots } from '../../services/sources/workspaces';
import { guardSource, sendSourceUnavailable } from '../guards/source-guard';

const MISSING_FOLDER = "Missing 'folder' query parameter";

export const watchRoutes = new Router();

watchRoutes.get('/api/ai/watch/events', async (ctx) => {
  const folder = textOf(ctx.query.folder);
  if (!folder) return plainError(ctx, 400, MISSING_FOLDER);
  if ((await guardSource(ctx, folder)) === 'sent') return;
  if (!(await folderExists(folder))) return plainError(ctx, 404, 'Folder not found');
  watchWhileOpen(ctx, [folder]);
});

watchRoutes.post('/api/ai/watch/start-multi', async (ctx) => {
  const folders = textListOf(bodyOf(ctx).folders);
  if (!folders?.length) return plainError(ctx, 400, "Missing or empty 'folders' array");
  if (bodyOf(ctx).goesOn === true) {
    // Its connection broke off. A drive that is away by now is waited for, and a new watch would miss what has come.
    const standing = folders.filter(isWatching);
    return standing.length > 0 ? watchWhileOpen(ctx, standing) : plainError(ctx, 404, 'The watch has ended');
  }
  // A folder that is taken for missing is left out for good.
  const checkOf = await checkSourcesFor(resolveSourceRoots(folders), { fresh: true });
  const [healthy, missing, unavailable]: [string[], string[], string[]] = [[], [], []];
  for (const folder of folders) {
    if ((checkOf.get(folder)?.state ?? 'ok') !== 'ok') unavailable.push(folder);
    else (folder && (await folderExists(folder)) ? healthy : missing).push(folder);
  }

  if (healthy.length === 0) {
    const away = firstUnavailable(checkOf.values());
    return away ? sendSourceUnavailable(ctx, away) : plainError(ctx, 404, 'No watchable folders found');
  }
  if (healthy.length < folders.length) {
    const message = `Skipped ${missing.length} missing folder(s), ${unavailable.length} wait for their drive`;
    getLogger('watcher').info(message, { missing, unavailable });
  }
  watchWhileOpen(ctx, [...healthy, ...unavailable]);
});

watchRoutes.post('/api/ai/watch/stop', (ctx) => {
  const folder = textOf(bodyOf(ctx).folder);
  if (!folder) return plainError(ctx, 400, "Missing 'folder' in request body");
  stopWatching(folder);
  ctx.body = { ok: true, watching: false };
});

watchRoutes.post('/api/ai/watch/stop-all', (ctx) => {
  void stopAllWatchers();
  ctx.body = { ok: true };
});

watchRoutes.get('/api/ai/watch/status', (ctx) => {
  const folder = textOf(ctx.query.folder);
  if (!folder) return plainError(ctx, 400, MISSING_FOLDER);
  ctx.body = { watching: isWatching(folder), folder };
});

/** The stream tells of the files of all watches, whoever started them. Its end ends only its own. */
function watchWhileOpen(ctx: Context, folders: readonly string[]): void {
  const stream = setupSse(ctx);
  const unsubscribe = subscribeToStepEvents((stepEvent) => {
    const event = mapStepEventToWatchEvent(stepEvent);
    if (event) stream.send(event);
  });
  stream.onClose(unsubscribe);
  for (const folder of folders) {
    // One for each: Node warns of a signal with more than ten listeners.
    const controller = new AbortController();
    stream.onClose(() => controller.abort());
    startWatching(folder, controller.signal, stream.send);
  }
}
