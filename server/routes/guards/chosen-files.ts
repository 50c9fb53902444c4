import { basename, dirname, resolve } from 'node:path';
import type { Context, Next } from 'koa';
import { FILE_LEFT_CODE, LEFT_OUT_HEADER } from '../../../common/api-error';
import { isRecord } from '../../../common/json';
import { apiError } from '../../lib/http/api-error';
import { tellOfFiles } from '../../lib/http/file-news';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import { inTurns } from '../../lib/turns/in-turns';
import { findVanished, followAtOnce } from '../../services/library/watch/file-changes';
import { findLeftPaths } from '../../services/metadata/metadata-index';
import { broadcastFolderChanged } from '../../services/status-controller/broadcast';
import { rowForm } from '../../services/storage/stored-paths';

/** What these do for a file has nothing to do with the others, so it goes on without those that have left. */
const EACH_BY_ITSELF =
  /^POST \/api\/(jobs|processing\/queue|schedule|search\/enrich|files\/mute-video|\w+\/([\w-]+-)?preflight)$/;

const NAMED_AT_MOST = 5;

/**
 * Between the choice of a file and the press that is meant for it, another file may have taken its name. A page that
 * says which files were chosen (`numbers`) has those that have left taken out, or the whole request refused. Without
 * numbers, the path counts.
 */
export async function guardChosenFiles(ctx: Context, next: Next): Promise<void> {
  const body = bodyOf(ctx);
  const isEachByItself = EACH_BY_ITSELF.test(`${ctx.method} ${ctx.path}`);
  const left = isRecord(body.numbers) ? await findLeft(body.numbers, isEachByItself) : [];
  const [first] = left;
  if (first === undefined) return next();
  // The page may have missed the change, and would offer the old files again.
  tellOfFiles('files:came', left);
  for (const folder of new Set(left.map((path) => dirname(path)))) broadcastFolderChanged(folder);
  if (isEachByItself && takeOut(left, body)) {
    ctx.set(LEFT_OUT_HEADER, namesOf(left).map(encodeURIComponent).join(', '));
    return next();
  }
  const name = basename(first);
  const message = `${name} was renamed, moved or deleted a moment ago. Choose it again.`;
  apiError(ctx, 409, FILE_LEFT_CODE, message, { params: { name } });
}

async function findLeft(numbers: Record<string, unknown>, alsoVanished: boolean): Promise<string[]> {
  const paths = Object.keys(numbers);
  // What the press stores about a file that another program has just moved would keep away what is known of it.
  await followAtOnce(paths);
  const left = new Set(alsoVanished ? await findVanished(paths) : []);
  for await (const portion of inTurns(Object.entries(numbers))) {
    for (const path of findLeftPaths(portion)) left.add(path);
  }
  return paths.filter((path) => left.has(path));
}

/** From all lists of the request. False when none has a file left: an empty list may stand for the whole folder. */
function takeOut(left: readonly string[], body: Record<string, unknown>): boolean {
  const folder = textOf(body.folder);
  // The index may hold a path with other separators than the system's.
  const formOf = (entry: string) => rowForm(resolve(folder, entry));
  const gone = new Set(left.map(formOf));
  const stays = (entry: unknown) => typeof entry !== 'string' || !gone.has(formOf(entry));
  const lists = Object.entries(body).flatMap(([name, value]) =>
    Array.isArray(value) ? [{ name, files: value.filter(stays) }] : [],
  );
  for (const { name, files } of lists) body[name] = files;
  return lists.some(({ files }) => files.length > 0);
}

function namesOf(paths: readonly string[]): string[] {
  const names = paths.slice(0, NAMED_AT_MOST).map((path) => basename(path));
  const more = paths.length - names.length;
  return [...names, ...(more > 0 ? [`+${more}`] : [])];
}
