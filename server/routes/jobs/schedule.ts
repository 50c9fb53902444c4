import Router from '@koa/router';
import type { Context } from 'koa';
import { SCHEDULE_STATUSES, type ScheduleKey, type ScheduleList } from '../../../common/jobs/schedule';
import { FAILED_NO_DETAIL_MESSAGE } from '../../../common/jobs/schedule-sentences';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { debugLog } from '../../lib/logger/debug-log';
import { systemTimeZone } from '../../lib/time-zone';
import { jsonInTurns } from '../../lib/turns/in-turns';
import { countStillSent, leaveOutUnscheduled, stopSubmissionsOf } from '../../services/job-coordinator';
import { submittedAmong } from '../../services/schedule/already-submitted';
import {
  createBulk,
  deleteByKeys,
  listSchedulesEnriched,
  markDone,
  markError,
  markFiring,
  reconcileSubmitted,
  reschedule,
  snoozeSchedules,
} from '../../services/schedule/scheduled-submissions';
import { parseScheduleKeys } from './jobs-body';

/** Only stores and arbitrates. A page fires what is due, by claiming rows here and posting a job for them. */
export const scheduleRoutes = new Router();

scheduleRoutes.get('/api/schedule', async (ctx) => {
  const status = SCHEDULE_STATUSES.find((known) => known === ctx.query.status);
  reconcileSubmitted();
  const list: ScheduleList = { schedules: listSchedulesEnriched(status), timeZone: systemTimeZone() };
  ctx.body = await jsonInTurns({ ...list });
  ctx.type = 'json';
});

scheduleRoutes.post('/api/schedule', (ctx) => {
  const body = bodyOf(ctx);
  const [filePaths, agency, scheduledAt] = [
    textListOf(body.filePaths),
    textOf(body.agency),
    textOf(body.scheduledAt),
  ];
  if (!filePaths?.length)
    return apiError(ctx, 400, 'schedule.missingFiles', "Missing or empty 'filePaths' array");
  if (!agency) return missingAgency(ctx);
  if (!scheduledAt) return missingScheduledAt(ctx);
  ctx.body = { created: createBulk({ filePaths, agency, scheduledAt }) };
  leaveOutUnscheduled(filePaths.map((filePath) => ({ filePath, agency })));
});

scheduleRoutes.post('/api/schedule/check-submitted', (ctx) => {
  const body = bodyOf(ctx);
  const [agency, filePaths] = [textOf(body.agency), textListOf(body.filePaths)];
  if (!agency) return missingAgency(ctx);
  if (!filePaths) return apiError(ctx, 400, 'schedule.missingFiles', "Missing 'filePaths' array");
  ctx.body = { submitted: submittedAmong(agency, filePaths) };
});

// "success" says that the request was understood. That rows were refused shows in a shorter list.
scheduleRoutes.patch('/api/schedule', (ctx) => {
  const body = bodyOf(ctx);
  const keys = parseScheduleKeys(body.keys);
  if (!keys) return missingKeys(ctx);
  const answer = (lists?: Record<string, ScheduleKey[]>) => {
    ctx.body = { success: true, ...lists };
  };
  switch (body.action) {
    case 'reschedule': {
      const scheduledAt = textOf(body.scheduledAt);
      return scheduledAt ? answer({ moved: reschedule(keys, scheduledAt) }) : missingScheduledAt(ctx);
    }
    case 'snooze':
      snoozeSchedules(keys);
      return answer();
    case 'markFiring':
      return answer({ claimed: claim(keys) });
    case 'markDone':
      return answer({ written: markDone(keys) });
    case 'markError':
      return answer({ written: markError(keys, textOf(body.lastError) || FAILED_NO_DETAIL_MESSAGE) });
    default: {
      const sent = typeof body.action === 'string' ? body.action : JSON.stringify(body.action);
      return apiError(ctx, 400, 'schedule.invalidAction', `Invalid action: ${sent}`);
    }
  }
});

scheduleRoutes.delete('/api/schedule', (ctx) => {
  const keys = parseScheduleKeys(bodyOf(ctx).keys);
  if (!keys) return missingKeys(ctx);
  const cleared = deleteByKeys(keys);
  // First, for a run that is stopped may end at once, and the next job begin.
  leaveOutUnscheduled(keys);
  stopSubmissionsOf(cleared);
  ctx.body = { success: true, stillSent: countStillSent(keys) };
});

function claim(keys: ScheduleKey[]): ScheduleKey[] {
  const claimed = markFiring(keys);
  const won = new Set(claimed);
  const refused = keys.filter((key) => !won.has(key)).map(({ filePath }) => filePath);
  const line = `schedule claim: ${keys.length} requested, ${claimed.length} claimed`;
  debugLog('jobs', refused.length > 0 ? `${line}; refused: ${refused.join(', ')}` : line);
  return claimed;
}

function missingKeys(ctx: Context): void {
  apiError(ctx, 400, 'schedule.missingKeys', "Missing or invalid 'keys' array");
}

function missingAgency(ctx: Context): void {
  apiError(ctx, 400, 'schedule.missingAgency', "Missing 'agency'");
}

function missingScheduledAt(ctx: Context): void {
  apiError(ctx, 400, 'schedule.missingScheduledAt', "Missing 'scheduledAt'");
}
