import { constants, type ReadStream } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import Router from '@koa/router';
import { takeAsArrived } from '../../ai/batch/watch';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { isPossiblePath, textListOf, textOf } from '../../lib/http/request-values';
import { debugLog } from '../../lib/logger/debug-log';
import { receivedName } from '../../lib/usable-names';
import { deleteFiles, moveFiles, renameFiles } from '../../services/library/files/file-operations';
import { fileAt } from '../../services/library/files/free-places';
import { takeForNew, takeForSame } from '../../services/library/files/new-shots';
import { openWithApp } from '../../services/machine/open-with';
import { knownUnavailableSource } from '../../services/sources/source-read-gate';
import { sendSourceUnavailable } from '../guards/source-guard';
import { refuseStranger } from '../guards/strangers';
import { refuseOutsiders } from '../guards/workspace-guard';

export const fileRoutes = new Router();

fileRoutes.post('/api/files/move', async (ctx) => {
  const body = bodyOf(ctx);
  const files = textListOf(body.files);
  const destination = textOf(body.destination);
  if (!files?.length || !destination) {
    const message = "Missing 'files' or 'destination' in body";
    return apiError(ctx, 400, 'files.missingFilesOrDestination', message);
  }
  if (refuseOutsiders(ctx, [...files, destination])) return;

  debugLog('files', `move: ${files.length} files to ${destination}`);
  try {
    if (!(await stat(resolve(destination))).isDirectory()) {
      return apiError(ctx, 400, 'folders.notDirectory', 'Destination is not a directory');
    }
  } catch (error) {
    return apiError(ctx, 500, 'files.moveFailed', errorText(error));
  }
  ctx.body = await moveFiles(files, destination);
});

fileRoutes.post('/api/files/delete', async (ctx) => {
  const files = textListOf(bodyOf(ctx).files);
  if (!files?.length) return apiError(ctx, 400, 'files.missingFilesArray', "Missing 'files' array in body");
  if (refuseOutsiders(ctx, files)) return;
  ctx.body = await deleteFiles(files);
});

/** The answer to whether these are still the files that the library knows by their names. */
fileRoutes.post('/api/files/replaced', async (ctx) => {
  const { files: named, areNew } = bodyOf(ctx);
  const files = textListOf(named);
  if (!files?.length) return apiError(ctx, 400, 'files.missingFilesArray', "Missing 'files' array in body");
  if (refuseOutsiders(ctx, files)) return;
  if (areNew !== true) takeForSame(files);
  const numbers = areNew === true ? await takeForNew(files) : {};
  takeAsArrived(Object.keys(numbers));
  ctx.body = { numbers };
});

fileRoutes.post('/api/files/rename', async (ctx) => {
  const renames = renamesOf(bodyOf(ctx));
  if (!renames?.length) {
    const message = "Missing 'renames' array or 'filePath'+'newName' in body";
    return apiError(ctx, 400, 'files.missingRenames', message);
  }
  const oldPaths = renames.map(({ oldPath }) => oldPath);
  if (refuseOutsiders(ctx, oldPaths)) return;
  ctx.body = await renameFiles(renames);
});

fileRoutes.get('/api/files/download', async (ctx) => {
  const path = textOf(ctx.query.path);
  if (!path) return apiError(ctx, 400, 'files.missingPath', "Missing 'path' query parameter");
  if (refuseOutsiders(ctx, [path])) return;

  const file = await openFile(resolve(path));
  if (!file) return apiError(ctx, 404, 'files.notFound', 'File not found');
  ctx.attachment(basename(path));
  if (!ctx.type) ctx.type = 'application/octet-stream';
  ctx.length = file.size;
  ctx.body = file.content;
});

fileRoutes.post('/api/files/open', (ctx) => {
  const path = textOf(bodyOf(ctx).path);
  if (!path) return apiError(ctx, 400, 'files.missingPath', "Missing 'path' in request body");
  if (refuseStranger(ctx, 'open files on the computer that runs Corvalo')) return;
  if (!isPossiblePath(path)) return apiError(ctx, 400, 'files.invalidPath', 'No file can have this path');
  const unavailable = knownUnavailableSource(path);
  if (unavailable) return sendSourceUnavailable(ctx, unavailable);
  openWithApp(path);
  ctx.body = { ok: true };
});

fileRoutes.post('/api/files/check-duplicates', async (ctx) => {
  const body = bodyOf(ctx);
  const destination = textOf(body.destination);
  const names = textListOf(body.filenames);
  if (!destination || !names) {
    const message = "Missing 'destination' or 'filenames'";
    return apiError(ctx, 400, 'files.missingDestinationOrFilenames', message);
  }
  const exist = await Promise.all(
    names.map((name) => {
      const fileName = name.split(/[\\/]/).at(-1) as string;
      return fileAt(join(destination, receivedName(fileName)));
    }),
  );
  ctx.body = { duplicates: names.filter((_, index) => exist[index]) };
});

interface Rename {
  oldPath: string;
  newName: string;
}

function renamesOf({ renames, filePath, newName }: Record<string, unknown>): Rename[] | undefined {
  const list: unknown = renames ?? [{ oldPath: filePath, newName }];
  return Array.isArray(list) && list.every(isRename) ? list : undefined;
}

function isRename(entry: Partial<Rename> | null): entry is Rename {
  return typeof entry?.oldPath === 'string' && typeof entry.newName === 'string';
}

async function openFile(path: string): Promise<{ size: number; content: ReadStream } | undefined> {
  // Opening a named pipe waits for its writer, and holds one of the few threads that all file work shares.
  if (!(await stat(path).catch(() => undefined))?.isFile()) return undefined;
  const handle = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)).catch(() => undefined);
  const stats = await handle?.stat().catch(() => undefined);
  if (handle && stats?.isFile()) {
    const { size } = stats;
    // No more than was announced, also when the file is still growing.
    return { size, content: handle.createReadStream({ start: 0, end: Math.max(0, size - 1) }) };
  }
  await handle?.close();
  return undefined;
}
