import type { Context } from 'koa';
import { errorText } from '../error-text';
import { debugError } from '../logger/debug-log';

/** Sends records as soon as they are there, each as one line of JSON. */
type SendRecords = (records: readonly object[]) => void;

/**
 * Answers with a stream of records. Its headers leave before the work starts. The work runs to its end even when
 * the client goes away; when it fails, the stream just ends and the log tells why, under `tag`.
 */
export async function streamNdjson(
  ctx: Context,
  tag: string,
  work: (send: SendRecords) => Promise<void>,
): Promise<void> {
  const { res } = ctx;
  ctx.respond = false;
  res.statusCode = 200;
  res.setHeader('Content-Type', 'application/x-ndjson');
  res.setHeader('Cache-Control', 'no-cache');
  res.flushHeaders();

  let hasLeft = !ctx.writable;
  const leave = () => {
    hasLeft = true;
  };
  res.on('close', leave);
  res.on('error', leave);
  try {
    await work((records) => {
      if (!hasLeft && records.length > 0) {
        res.write(records.map((record) => `${JSON.stringify(record)}\n`).join(''));
      }
    });
  } catch (error) {
    debugError(tag, `${ctx.method} ${ctx.path} ended early: ${errorText(error)}`);
  }
  if (!hasLeft) res.end();
}
