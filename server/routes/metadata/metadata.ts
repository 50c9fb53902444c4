import { stat } from 'node:fs/promises';
import Router from '@koa/router';
import type { Context } from 'koa';
import { FILE_GONE_CODE } from '../../../common/api-error';
import { isRecord } from '../../../common/json';
import type { MetadataEdit, ShutterRelease, SourceCheck } from '../../../common/library/records';
import { VALID_SHOT_SPEEDS } from '../../../common/library/shot-speeds';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { streamNdjson } from '../../lib/http/ndjson-stream';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { pathKey } from '../../lib/path-key';
import { withFileLock } from '../../lib/turns/file-lock';
import { jsonInTurns } from '../../lib/turns/in-turns';
import { tellLostEdit } from '../../services/library/files/lost-edits';
import { patchPageFiles, placesOf, savePageEdit } from '../../services/library/files/page-edits';
import { followPicturesBelow } from '../../services/library/records/pictures/followed-pictures';
import { followForPress } from '../../services/library/watch/file-changes';
import { whenRegistered } from '../../services/library/watch/folder-watcher';
import { isUnderTrackedRoot } from '../../services/library/watch/known-folders';
import { readMetadataToEdit } from '../../services/metadata/embedded/embedded-import';
import { PhotoGoneError, setShotSpeed, withEffectiveFlags } from '../../services/metadata/metadata-edits';
import { getEditableMetadata, invalidateFolderMetadataCache } from '../../services/metadata/metadata-index';
import { scanReadiness, scanTree } from '../../services/metadata/metadata-scans';
import { readRecords } from '../../services/metadata/selection-records';
import { noteSourceReadFailure, sourceReadGate } from '../../services/sources/source-read-gate';
import {
  guardSourceRead,
  guardSourcesRead,
  SOURCE_UNAVAILABLE_HEADER,
  sendSourceUnavailable,
} from '../guards/source-guard';

export const metadataRoutes = new Router({ prefix: '/api/metadata' });

const MISSING_PATH = "Missing 'path' in request body";
const MISSING_PATHS = "Missing or empty 'paths' array";

metadataRoutes.get('/', async (ctx) => {
  const path = textOf(ctx.query.path);
  if (!path) return apiError(ctx, 400, 'metadata.missingPath', "Missing 'path' query parameter");
  try {
    const unavailable = await findUnavailableSource(path);
    // Another program may have given the photo this name a moment ago.
    if (!unavailable) await followForPress([path]);
    const metadata = unavailable ? getEditableMetadata(path) : await readMetadataToEdit(path);
    if (unavailable && !metadata) return sendSourceUnavailable(ctx, unavailable);
    if (unavailable) ctx.set(SOURCE_UNAVAILABLE_HEADER, '1');
    ctx.body = metadata && withEffectiveFlags(path, metadata);
  } catch (error) {
    apiError(ctx, 500, 'metadata.readFailed', errorText(error));
  }
});

metadataRoutes.post('/read', async (ctx) => {
  const paths = textListOf(bodyOf(ctx).paths);
  if (!paths?.length) return apiError(ctx, 400, 'metadata.missingPaths', MISSING_PATHS);
  try {
    ctx.body = await jsonInTurns({ results: await readRecords(paths) });
    ctx.type = 'json';
  } catch (error) {
    apiError(ctx, 500, 'metadata.readFailed', errorText(error));
  }
});

metadataRoutes.put('/', async (ctx) => {
  const body = bodyOf(ctx);
  const path = textOf(body.path);
  if (!path) return apiError(ctx, 400, 'metadata.missingPath', MISSING_PATH);
  // On a slow drive an older save could otherwise end last and win. The lock is one beside that of the file
  // itself, which is held while the file is written.
  const photo = { path, number: photoNumberOf(body.number) };
  const [place = path] = await placesOf([photo]);
  await withFileLock(`${place}/edit`, async () => {
    if ((await guardSourceRead(ctx, place)) === 'sent') return;
    // Another page may have changed the others since this one read them.
    const edited = textListOf(body.edited);
    try {
      ctx.body = await savePageEdit(photo, { edit: editOf(body, edited), isWhole: !edited });
    } catch (error) {
      if (error instanceof PhotoGoneError && body.isClosing === true) {
        tellLostEdit({ path, edit: editOf(body, edited) });
      }
      // The failed read may be the first sign of a drive that went away.
      if ((await guardSourceRead(ctx, place)) === 'sent') return;
      sendFailure(ctx, error, 'metadata.saveFailed');
    }
  });
});

metadataRoutes.patch('/batch', async (ctx) => {
  const body = bodyOf(ctx);
  const paths = textListOf(body.paths);
  const patch = isRecord(body.patch) ? body.patch : {};
  if (!paths?.length) return apiError(ctx, 400, 'metadata.missingPaths', MISSING_PATHS);
  if (Object.keys(patch).length === 0) {
    return apiError(ctx, 400, 'metadata.missingPatch', "Missing or empty 'patch' object");
  }
  if ((await guardSourcesRead(ctx, paths)) === 'sent') return;
  try {
    const numbers = Array.isArray(body.photos) ? body.photos : [];
    const photos = paths.map((path, at) => ({ path, number: photoNumberOf(numbers[at]) }));
    const results = await patchPageFiles(photos, editOf(patch));
    ctx.body = await jsonInTurns({ results });
    ctx.type = 'json';
  } catch (error) {
    if ((await guardSourcesRead(ctx, paths)) === 'sent') return;
    sendFailure(ctx, error, 'metadata.batchFailed');
  }
});

metadataRoutes.post('/scan', async (ctx) => {
  const paths = textListOf(bodyOf(ctx).paths);
  if (!paths?.length) return apiError(ctx, 400, 'metadata.missingPaths', MISSING_PATHS);
  await streamNdjson(ctx, 'scan', (send) => scanReadiness(paths, send));
});

metadataRoutes.post('/scan-all', async (ctx) => {
  const path = textOf(bodyOf(ctx).path);
  if (!path) return apiError(ctx, 400, 'metadata.missingPath', MISSING_PATH);
  await streamNdjson(ctx, 'scan', (send) => scanTree(path, send));
  // The watcher has looked at a new workspace before its photos were in the index. Its look at a new folder goes first: it
  // knows what else has come, and this one alone would take a copy for the photo.
  void whenRegistered().then(() => followPicturesBelow(path, () => !isUnderTrackedRoot(pathKey(path))));
});

metadataRoutes.post('/refresh-folder', (ctx) => {
  const path = textOf(bodyOf(ctx).path);
  if (!path) return apiError(ctx, 400, 'metadata.missingPath', MISSING_PATH);
  try {
    ctx.body = { cleared: invalidateFolderMetadataCache(path) };
  } catch (error) {
    apiError(ctx, 500, 'metadata.refreshFailed', errorText(error));
  }
});

metadataRoutes.post('/shot-speed', async (ctx) => {
  const body = bodyOf(ctx);
  const paths = textListOf(body.paths);
  if (!paths?.length || !body.shotSpeed) {
    const message = "Missing 'paths' array or 'shotSpeed' in request body";
    return apiError(ctx, 400, 'metadata.missingPathsOrShotSpeed', message);
  }
  const shotSpeed = VALID_SHOT_SPEEDS.find((speed) => speed === body.shotSpeed);
  if (!shotSpeed) {
    const message = `Invalid shotSpeed. Must be one of: ${VALID_SHOT_SPEEDS.join(', ')}`;
    return apiError(ctx, 400, 'metadata.invalidShotSpeed', message);
  }
  try {
    await setShotSpeed(paths, shotSpeed);
    ctx.body = { updated: paths.length };
  } catch (error) {
    apiError(ctx, 500, 'metadata.saveFailed', errorText(error));
  }
});

function sendFailure(
  ctx: Context,
  error: unknown,
  code: 'metadata.saveFailed' | 'metadata.batchFailed',
): void {
  if (error instanceof PhotoGoneError) {
    apiError(ctx, 410, FILE_GONE_CODE, error.message, { params: { name: error.fileName } });
  } else apiError(ctx, 500, code, errorText(error));
}

/** Also notices a drive that went away since anybody looked, whose files would seem to have no metadata. */
async function findUnavailableSource(path: string): Promise<SourceCheck | undefined> {
  const unavailable = await sourceReadGate(path);
  if (unavailable) return unavailable;
  try {
    await stat(path);
    return undefined;
  } catch {
    noteSourceReadFailure(path);
    return sourceReadGate(path);
  }
}

type Test = (value: unknown) => boolean;
const isText: Test = (value) => typeof value === 'string';
const isSwitch: Test = (value) => typeof value === 'boolean';
const isTextList: Test = (value) => textListOf(value) !== undefined;
const isReleaseList: Test = (value) => Array.isArray(value) && value.every(isRelease);
const isKeywordChange: Test = (value) =>
  isRecord(value) &&
  isTextList(value.added) &&
  isTextList(value.removed) &&
  (value.order === undefined || isTextList(value.order));

const EDITABLE: Record<keyof MetadataEdit, Test> = {
  title: isText,
  description: isText,
  keywords: isTextList,
  copyright: isText,
  creator: isText,
  category: isText,
  category2: isText,
  country: isText,
  illustration: isSwitch,
  editorial: isSwitch,
  mature: isSwitch,
  aiGenerated: isSwitch,
  render3d: isSwitch,
  modelRelease: isSwitch,
  adobeReleaseTitles: isTextList,
  shutterReleases: isReleaseList,
  gettyReleaseDocs: isTextList,
  keywordChange: isKeywordChange,
};

/** Null counts as left out. A value of a wrong type fails: taken as left out, it would clear what is stored. */
function editOf(values: Record<string, unknown>, names = Object.keys(EDITABLE)): MetadataEdit {
  const given = Object.entries(EDITABLE).filter(
    ([name]) => names.includes(name) && (values[name] ?? null) !== null,
  );
  for (const [name, isValid] of given) {
    if (!isValid(values[name])) throw new Error(`'${name}' has a value of the wrong type`);
  }
  return Object.fromEntries(given.map(([name]) => [name, values[name]]));
}

/** Older pages and scripts tell none. */
function photoNumberOf(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}

function isRelease(value: unknown): value is ShutterRelease {
  return isRecord(value) && typeof value.id === 'string' && typeof value.name === 'string';
}
