/*
 * Answers with the microstock report and first rebuilds its daily table when that is stale or the
 * query has rebuild=true. Requests take turns in a queue for reading the report, while turning it
 * into JSON happens outside it. Any failure on the way is logged and answered with a 500.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import Router from '@koa/router';
import type { MicrostockReport } from '../../../common/reports/report';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { jsonInTurns } from '../../lib/turns/in-turns';
import { createKeyedQueue } from '../../lib/turns/one-flight';
import {
  buildMicrostockReport,
  isReportStale,
  rebuildReportDaily,
} from '../../services/reports/daily-report';

export const microstockReportRoutes = new Router();

/** One after the other: of two first requests, only one need rebuild. */
const requests = createKeyedQueue();

microstockReportRoutes.get('/api/microstock/report', async (ctx) => {
  try {
    // The check for staleness has to stay inside the queued work: a request that waited then finds
    // the table its predecessor rebuilt. A forced one rebuilds in any case.
    const report = await requests.run('report', () => readReport(ctx.query.rebuild === 'true'));
    ctx.body = await jsonInTurns(report);
    // The body is JSON made beforehand, so Koa has to be told its type.
    ctx.type = 'json';
  } catch (error) {
    debugError('ms-report', 'Failed to build report', errorText(error));
    apiError(ctx, 500, 'REPORT_FAILED', 'Failed to build microstock report');
  }
});

async function readReport(isForced: boolean): Promise<MicrostockReport> {
  const rebuilds = isForced || isReportStale();
  const started = Date.now();
  if (rebuilds) {
    await rebuildReportDaily();
    debugLog('ms-report', `Full rebuild completed in ${Date.now() - started}ms`);
    // Writing the table and reading it are the two longest steps.
    await nextTurn();
  }
  const report = buildMicrostockReport();
  const took = Date.now() - started;
  debugLog(
    'ms-report',
    `Report ${rebuilds ? '(rebuilt) ' : ''}in ${took}ms — ${report.daily.length} daily rows`,
  );
  return report;
}
