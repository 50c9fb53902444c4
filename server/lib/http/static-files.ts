import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, extname, join, posix } from 'node:path';
import type { Context, Middleware } from 'koa';

/**
 * Serves the built page: its files, and its entry document for every other address, so that a reload keeps
 * the user where they were. Addresses of the API are left alone: a script that asks for JSON must not get a
 * page.
 */
export function servePage(folder: string): Middleware {
  return async (ctx, next) => {
    if ((ctx.method !== 'GET' && ctx.method !== 'HEAD') || /^\/api(\/|$)/.test(ctx.path)) return next();
    if (await sendFile(ctx, join(folder, relativePath(ctx.path)))) return;
    if (!(await sendFile(ctx, join(folder, 'index.html')))) await next();
  };
}

/** The path below the page folder; never one that leads out of it. */
function relativePath(urlPath: string): string {
  try {
    // Windows takes both for a separator, and "//../" for the name of a computer, which keeps its dots.
    return posix.normalize(`/${decodeURIComponent(urlPath)}`.replaceAll('\\', '/'));
  } catch {
    return '/';
  }
}

async function sendFile(ctx: Context, file: string): Promise<boolean> {
  const stats = await stat(file).catch(() => undefined);
  if (!stats?.isFile()) return false;
  ctx.status = 200;
  ctx.type = extname(file);
  // The names of these change with what they hold. Browsers keep a script's compiled form only if they need not ask.
  const isForEver = dirname(ctx.path) === '/assets' && basename(file) === basename(ctx.path);
  ctx.set('Cache-Control', isForEver ? 'public, max-age=31536000, immutable' : 'public, max-age=0');
  ctx.lastModified = stats.mtime;
  ctx.etag = `${stats.size.toString(16)}-${Math.trunc(stats.mtimeMs).toString(16)}`;
  if (ctx.fresh) {
    ctx.status = 304;
    return true;
  }
  ctx.body = createReadStream(file);
  ctx.length = stats.size;
  return true;
}
