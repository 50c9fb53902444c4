import { resolve } from 'node:path';
import Router from '@koa/router';
import type { Context } from 'koa';
import { AGENCIES, type UntrackedAgency } from '../../../common/agencies/agencies';
import type { UntrackedRunStatus } from '../../../common/agencies/deliveries/untracked';
import { errorText } from '../../lib/error-text';
import { afterAnswer } from '../../lib/http/after-answer';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { setupSse } from '../../lib/http/sse-channel';
import { getLogger } from '../../lib/logger/registry';
import { createRunSlots } from '../../lib/turns/run-slot';
import { broadcast } from '../../services/status-controller/broadcast';
import { followingMoves } from '../../services/storage/moved-files';
import { loadAgency } from '../../submission/agencies';
import { emitError } from '../../submission/core/run-voice';
import type { Answer, Start, UntrackedDelivery } from '../../submission/core/untracked/delivery';

/** The routes of an untracked agency: one run at a time, and whatever else its record names. */
export function createRunRoutes(agency: UntrackedAgency): Router {
  const router = new Router({ prefix: `/api/${agency}` });
  const slots = createRunSlots();

  // The page asks these two whenever it loads, so they do without the agency's code.
  router.get('/status', (ctx) => {
    ctx.body = { running: slots.isTaken(agency) } satisfies UntrackedRunStatus;
  });
  router.get('/events', (ctx) => slots.follow(agency, setupSse(ctx)));

  router.post('/:name', async (ctx, next) => {
    const { delivery } = await loadAgency(agency);
    if (!delivery) return next();
    // From here to the taken slot nothing waits.
    const name = ctx.params.name ?? '';
    if (name === 'stop') return send(ctx, stop(delivery));
    const isRunning = slots.isTaken(agency);

    const request = named(delivery.requests, name);
    if (request)
      return send(ctx, await request({ isRunning, emit: (event) => slots.publish(agency, event) }));

    const accept = named(delivery.starts, name);
    if (!accept) return next();
    const body = bodyOf(ctx);
    const verdict = isRunning ? { status: 409, body: delivery.busy } : accept(body);
    send(ctx, 'run' in verdict ? begin(verdict, delivery, filesOf(body)) : verdict);
  });

  function begin(start: Start, { busy, codeOfThrow }: UntrackedDelivery, files: string[]): Answer {
    const run = slots.take(agency);
    if (!run) return { status: 409, body: busy };
    const after = async () => {
      try {
        await followingMoves(agency, () => start.run(run.publish, run.signal), files);
      } catch (error) {
        const text = errorText(error);
        getLogger(agency).error(`run error: ${text}`);
        emitError(run.publish, 'error', text, codeOfThrow?.(text));
      } finally {
        run.end();
      }
    };
    getLogger(agency).info(start.logLine);
    broadcast({ type: 'untracked-run:started' });
    return { status: 202, body: { started: true }, after };
  }

  function stop({ idle }: UntrackedDelivery): Answer {
    if (!slots.isTaken(agency)) return { status: 404, body: idle };
    getLogger(agency).info(`stop — aborting the active ${AGENCIES[agency].name} run`);
    slots.stop(agency);
    return { status: 200, body: { success: true } };
  }

  return router;
}

/** Those that a run is to send. */
function filesOf({ folder, files }: Record<string, unknown>): string[] {
  return textListOf(files)?.map((name) => resolve(textOf(folder) ?? '', name)) ?? [];
}

/** The name comes from the address, and may be "constructor". */
function named<Entry>(entries: Record<string, Entry>, name: string): Entry | undefined {
  return Object.hasOwn(entries, name) ? entries[name] : undefined;
}

function send(ctx: Context, { status, body, after }: Answer): void {
  ctx.status = status;
  ctx.body = body;
  if (after) afterAnswer(ctx, after);
}
