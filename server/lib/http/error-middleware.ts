import type { Context, Middleware } from 'koa';
import { damagedLibraryText } from '../error-text';
import type { Logger } from '../logger/types';
import { errorBody } from './api-error';

const CLIENT_LEFT = new Set(['ERR_STREAM_PREMATURE_CLOSE', 'ECONNRESET', 'EPIPE', 'HPE_INVALID_EOF_STATE']);

/**
 * The last safety net: records every failure that no layer has answered itself, and answers 500. Mounted
 * first, since a layer catches only what the layers after it throw.
 */
export function createErrorMiddleware(logger: Logger | (() => Logger)): Middleware {
  return async (ctx, next) => {
    let hasFailed = false;
    const handleFailure = (thrown: unknown) => {
      // Cutting the connection below comes back here as a second failure.
      if (hasFailed) return;
      hasFailed = true;
      const error = thrown instanceof Error ? thrown : new Error(String(thrown));
      const log = typeof logger === 'function' ? logger() : logger;
      log.error(`Unhandled route error: ${error.message}`, {
        method: ctx.method,
        path: ctx.path,
        error,
        stack: error.stack,
      });
      if (ctx.headerSent) ctx.res.destroy(error);
      else answerFailure(ctx, error);
    };

    // Koa reports here what fails after the layers are done, such as a file that breaks off while it is sent.
    ctx.onerror = (error: NodeJS.ErrnoException | null) => {
      if (error && !CLIENT_LEFT.has(error.code ?? '')) handleFailure(error);
    };
    try {
      await next();
    } catch (thrown) {
      handleFailure(thrown);
    }
  };
}

function answerFailure(ctx: Context, error: Error): void {
  for (const name of ctx.res.getHeaderNames()) ctx.remove(name);
  const body = JSON.stringify(errorBody('internal.unhandled', damagedLibraryText(error) ?? error.message));
  ctx.status = 500;
  ctx.type = 'json';
  ctx.length = Buffer.byteLength(body);
  ctx.res.end(body);
}
