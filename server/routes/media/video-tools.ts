import { stat } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import Router from '@koa/router';
import { INTEGER_TARGETS } from '../../../common/library/frame-rates';
import type { FpsFixResult, MuteResult } from '../../../common/library/operation-results';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf } from '../../lib/http/request-values';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { copyMarksAndTexts } from '../../services/library/files/file-copies';
import { replaceAt } from '../../services/library/files/free-places';
import { markFolderKnown } from '../../services/library/watch/folder-watcher';
import { fixVideoFps, previewFpsFix } from '../../services/media/video-tools/fps-fix';
import { muteVideo } from '../../services/media/video-tools/mute-video';
import type { LibrarySteps } from '../../services/media/video-tools/staged-video';
import { noteFileState } from '../../services/metadata/dates/stored-date-tags';
import { resolveStampShootDate, stampVideoDates } from '../../services/metadata/dates/video-dates';
import { markPicture, noteWritten } from '../../services/metadata/embedded/picture-mark';
import { createDepartureTest } from '../../services/storage/moved-files';
import { refuseOutsiders } from '../guards/workspace-guard';

const library: LibrarySteps = {
  markFolderKnown,
  replaceAt,
  copyMarks: copyMarksAndTexts,
  resolveStampShootDate,
  stampVideoDates,
};

/** Tools that prepare videos for the agencies. Each works through its selection one file after the other. */
export const videoToolRoutes = new Router();

videoToolRoutes.post('/api/files/mute-video', async (ctx) => {
  const body = bodyOf(ctx);
  const paths = textListOf(body.paths);
  if (!paths?.length) return apiError(ctx, 400, 'files.missingPathsArray', "Missing 'paths' array");
  if (refuseOutsiders(ctx, paths)) return;

  const results: MuteResult[] = [];
  const hasLeft = createDepartureTest();
  for (const path of paths) {
    if (hasLeft(path)) results.push({ file: basename(path), ok: false, error: 'file_gone' });
    else results.push(await mute(resolve(path), body.replaceOriginal === true));
  }

  const failed = results.filter(({ ok }) => !ok).length;
  const skipped = results.filter((result) => result.skipped).length;
  const stripped = results.length - failed - skipped;
  debugLog('files', `mute-video: ${stripped} stripped, ${skipped} skipped (no audio), ${failed} failed`);
  ctx.body = { results };
});

videoToolRoutes.post('/api/files/fps-fix/preview', async (ctx) => {
  const paths = textListOf(bodyOf(ctx).paths);
  if (!paths?.length) return apiError(ctx, 400, 'files.missingPathsArray', "Missing 'paths' array");
  ctx.body = { rows: await previewFpsFix(paths) };
});

videoToolRoutes.post('/api/files/fps-fix/execute', async (ctx) => {
  const { items, replaceOriginal } = bodyOf(ctx);
  if (!Array.isArray(items) || items.length === 0) {
    return apiError(ctx, 400, 'files.missingItemsArray', "Missing 'items' array");
  }
  if (!items.every(isFpsFixItem)) {
    const message = 'Each item needs a file path and a target of 24/25/30/50/60';
    return apiError(ctx, 400, 'files.invalidFpsFixItems', message);
  }
  const paths = items.map(({ path }) => path);
  if (refuseOutsiders(ctx, paths)) return;

  const results: FpsFixResult[] = [];
  const options = { replaceOriginal: replaceOriginal === true };
  const hasLeft = createDepartureTest();
  for (const { path, target } of items) {
    if (hasLeft(path)) results.push({ path, ok: false, error: 'file_gone' });
    else results.push(await fixVideoFps(resolve(path), target, library, options));
    if (options.replaceOriginal && results.at(-1)!.ok) await noteRewritten(resolve(path));
  }
  ctx.body = { results };
});

async function mute(path: string, replaceOriginal: boolean): Promise<MuteResult> {
  const file = basename(path);
  debugLog('files', `mute-video: processing ${path} (replaceOriginal=${replaceOriginal})`);
  try {
    if ((await muteVideo(path, library, { replaceOriginal })) === 'skipped') {
      debugLog('files', `mute-video: SKIPPED ${file} (no audio)`);
      return { file, ok: true, skipped: true };
    }
    if (replaceOriginal) await noteRewritten(path);
    debugLog('files', `mute-video: OK ${file}`);
    return { file, ok: true };
  } catch (error) {
    const text = errorText(error);
    debugError('files', `mute-video: FAILED ${file} — ${text}`);
    return { file, ok: false, error: text };
  }
}

/**
 * The watcher comes to it some seconds later. If the clip is moved before that, its record would stay for the next one of
 * its name.
 */
async function noteRewritten(path: string): Promise<void> {
  const file = await stat(path).catch(() => undefined);
  const picture = file && (await markPicture(path, file));
  if (!picture) return;
  try {
    noteFileState(path, file);
    noteWritten(path, file, picture);
  } catch (error) {
    // The clip itself is whole.
    debugError('files', `The new picture of ${path} is not noted: ${errorText(error)}`);
  }
}

interface FpsFixItem {
  path: string;
  target: number;
}

function isFpsFixItem(item: Partial<FpsFixItem> | null): item is FpsFixItem {
  return typeof item?.path === 'string' && INTEGER_TARGETS.some((target) => target === item.target);
}
