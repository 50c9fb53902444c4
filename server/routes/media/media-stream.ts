import { createReadStream, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { extname, resolve } from 'node:path';
import Router from '@koa/router';
import type { Context } from 'koa';
import { apiError } from '../../lib/http/api-error';
import { clientSignal } from '../../lib/http/client-signal';
import { textOf } from '../../lib/http/request-values';
import { debugError } from '../../lib/logger/debug-log';
import { isBlocked, registerStream, unregisterStream } from '../../lib/stream-registry';
import { noteSourceReadFailure, sourceReadGate } from '../../services/sources/source-read-gate';
import { guardSourceRead, refuseUnlessOk } from '../guards/source-guard';
import { refuseOutsiders } from '../guards/workspace-guard';

/** The videos that the page plays, whole or in the pieces that a player asks for. */
export const streamRoutes = new Router();

const CONTENT_TYPES = new Map([
  ['.mp4', 'video/mp4'],
  ['.mov', 'video/quicktime'],
  ['.avi', 'video/x-msvideo'],
  ['.mkv', 'video/x-matroska'],
]);

const CHUNK_BYTES = 1024 * 1024;

streamRoutes.options('/api/stream', (ctx) => {
  allowOwnOrigin(ctx);
  ctx.status = 204;
});

streamRoutes.get('/api/stream', async (ctx) => {
  allowOwnOrigin(ctx);
  const requested = textOf(ctx.query.path);
  if (!requested) return apiError(ctx, 400, 'stream.missingPath', "Missing 'path' query parameter");
  if (refuseOutsiders(ctx, [requested], 'stream.outsideWorkspace')) return;
  const path = resolve(requested);
  const client = clientSignal(ctx);
  const unavailable = await sourceReadGate(path);
  // A drive that has just gone away lets whoever asks wait, and below that would be the whole server.
  if (!unavailable) await stat(path).catch(() => {});

  // From here to the registration of the read nothing may wait: an operation that replaces the file either
  // finds the read and ends it, or is noticed here.
  if (isBlocked(path)) {
    const message = 'Preview stream temporarily unavailable — file is being modified';
    return apiError(ctx, 409, 'stream.blocked', message);
  }
  if (refuseUnlessOk(ctx, unavailable) === 'sent') return;
  const size = sizeOf(path);
  if (size !== undefined) return sendFile(ctx, path, size, client);

  noteSourceReadFailure(path);
  if ((await guardSourceRead(ctx, path)) === 'sent') return;
  apiError(ctx, 404, 'files.notFound', 'File not found');
});

interface ByteRange {
  start: number;
  /** Inclusive. */
  end: number;
}

function sendFile(ctx: Context, path: string, size: number, client: AbortSignal): void {
  const header = ctx.get('Range');
  const range = header ? parseRange(header, size) : { start: 0, end: size - 1 };
  if (!range) {
    ctx.body = null;
    ctx.status = 416;
    ctx.set('Content-Range', `bytes */${size}`);
    return;
  }
  ctx.status = header ? 206 : 200;
  if (header) ctx.set('Content-Range', `bytes ${range.start}-${range.end}/${size}`);
  ctx.set('Accept-Ranges', 'bytes');
  ctx.type = CONTENT_TYPES.get(extname(path).toLowerCase()) ?? 'application/octet-stream';
  ctx.length = range.end - range.start + 1;
  if (size === 0) ctx.body = Buffer.alloc(0);
  else if (ctx.method !== 'HEAD') streamFile(ctx, path, range, client);
}

/** The first range of the header. Nothing when it asks for bytes that the file does not have. */
function parseRange(header: string, size: number): ByteRange | undefined {
  const match = /bytes=(\d+)-(\d*)/.exec(header);
  if (!match) return undefined;
  const start = Number(match[1]);
  const end = match[2] ? Number(match[2]) : size - 1;
  return start <= end && end < size ? { start, end } : undefined;
}

/**
 * Answers with bytes of the file. The headers leave with the first of them, so that a file that cannot be read
 * still answers with an error. The read ends with its request: on Windows it would keep the file locked.
 */
function streamFile(ctx: Context, path: string, { start, end }: ByteRange, client: AbortSignal): void {
  const { res } = ctx;
  ctx.respond = false;
  const read = createReadStream(path, { start, end, highWaterMark: CHUNK_BYTES, signal: client });
  registerStream(path, read);
  read.on('error', (error) => {
    if (!client.aborted) debugError('stream', `read stream error for ${path}: ${error.message}`);
  });
  read.once('close', () => {
    unregisterStream(path, read);
    if (client.aborted) return;
    const isWhole = read.readableEnded && read.bytesRead === end - start + 1;
    if (isWhole) res.end();
    // Too late for an error answer: the player must see that bytes are missing.
    else if (res.headersSent) res.destroy(brokenOff());
    else failEmpty(ctx);
  });
  read.pipe(res, { end: false });
}

/** Without an error HTTP/2 would report the answer as complete. The code keeps it out of the error log. */
function brokenOff(): Error {
  return Object.assign(new Error('The stream was broken off'), { code: 'ERR_STREAM_PREMATURE_CLOSE' });
}

function failEmpty(ctx: Context): void {
  for (const name of ['Content-Range', 'Accept-Ranges', 'Content-Type']) ctx.remove(name);
  ctx.status = 500;
  ctx.length = 0;
  ctx.res.end();
}

/** The page and nobody else: other sites must not read the user's videos. */
function allowOwnOrigin(ctx: Context): void {
  const ownOrigin = `${ctx.protocol}://${ctx.host}`;
  if (ctx.get('Origin') !== ownOrigin) return;
  ctx.set('Access-Control-Allow-Origin', ownOrigin);
  ctx.set('Access-Control-Allow-Headers', 'Range');
  ctx.set('Access-Control-Expose-Headers', 'Content-Range, Accept-Ranges, Content-Length');
}

/** Synchronous: see the block test. */
function sizeOf(path: string): number | undefined {
  try {
    const stats = statSync(path);
    return stats.isFile() ? stats.size : undefined;
  } catch {
    return undefined;
  }
}
