import { isAbsolute, join } from 'node:path';
import type { Context, Next } from 'koa';
import { isRecord } from '../../../common/json';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { isPossiblePath } from '../../lib/http/request-values';
import { inParallel } from '../../lib/turns/in-parallel';
import { inTurns } from '../../lib/turns/in-turns';
import { knownUnavailableSource } from '../../services/sources/source-read-gate';
import { createDataFolderTest, isInDataFolder } from '../../services/storage/data-folder';
import { isStranger } from './strangers';

/** The names under which requests carry paths of this computer, or lists of entries with such. */
const PATH_MEMBER = /(path|file|folder)s?$|^(destination|source|parent|items|renames|images)$/i;

/** These touch no file: the user may look at the logs, and remove a workspace that an older version accepted. */
const HARMLESS = /^(POST \/api\/(open-in-explorer|client-log)|DELETE \/api\/workspaces)$/;

/**
 * These take a relative path from the working folder. For all others it is a bare name or no path at all, and must not
 * be refused because the program was started in its data folder.
 */
const TAKES_RELATIVE_PATHS = /^\/api\/(files|folder|browse|stream|thumbnails|workspaces)/i;

/** In front of all routes, so that none has to remember it: no request may name anything in the data folder. */
export async function guardDataFolder(ctx: Context, next: Next): Promise<void> {
  const named = HARMLESS.test(`${ctx.method} ${ctx.path}`) ? [] : [ctx.query, bodyOf(ctx)].flatMap(pathsIn);
  const paths = TAKES_RELATIVE_PATHS.test(ctx.path) ? named : named.filter((path) => isAbsolute(path));
  if (paths.length === 0 || !(await refuseDataFolder(ctx, paths))) await next();
}

/** Answers the refusal when one of the paths lies in the data folder. */
export async function refuseDataFolder(ctx: Context, paths: readonly string[]): Promise<boolean> {
  // Only a stranger gains anything by a detour, so nobody else waits for the disk.
  const isInside = (await isSpelledInside(paths)) || (isStranger(ctx) && (await leadsInside(paths)));
  if (isInside) sendDataFolderRefusal(ctx);
  return isInside;
}

export function sendDataFolderRefusal(ctx: Context): void {
  apiError(ctx, 403, 'files.dataFolder', "Corvalo's own data folder is not part of the library");
}

/** A request for a job may name ten thousand files, and its route has much to do in the turn that follows. */
async function isSpelledInside(paths: readonly string[]): Promise<boolean> {
  for await (const portion of inTurns(paths)) if (portion.some(isInDataFolder)) return true;
  return false;
}

async function leadsInside(paths: readonly string[]): Promise<boolean> {
  const test = await createDataFolderTest();
  let isFound = false;
  await inParallel(paths, 4, async (path) => {
    // A share that is away would hold the question for half a minute.
    if (isFound || !isPossiblePath(path) || isOnAbsentDrive(path)) return;
    if (await test(path)) isFound = true;
  });
  return isFound;
}

function isOnAbsentDrive(path: string): boolean {
  const state = !path.includes('..') && knownUnavailableSource(path)?.state;
  return state === 'unreachable';
}

function pathsIn(members: Record<string, unknown>): string[] {
  const { folder } = members;
  return Object.entries(members)
    .filter(([name]) => PATH_MEMBER.test(name))
    .flatMap(([, value]) => value)
    .flatMap((entry) => {
      if (isRecord(entry)) return pathsIn(entry);
      if (typeof entry !== 'string' || entry === '') return [];
      // A bare name may count from the request's folder.
      return typeof folder === 'string' && !isAbsolute(entry) ? [entry, join(folder, entry)] : [entry];
    });
}
