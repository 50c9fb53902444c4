import i18next from 'i18next';
import { AGENCIES, agencyKey, TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { ScheduleKey, ScheduleTime } from '../../../common/jobs/schedule';
import type { FileNumbers } from '../../../common/library/file-numbers';
import { describeServerError } from '../../lib/client/api';
import { leftFileIn, numbersAmong } from '../../lib/files/numbers';
import {
  deleteSchedules,
  moveSchedules,
  postSchedule,
  type ScheduleRequest,
  snoozeSchedules,
} from '../../lib/jobs/schedule';
import { readSettingsAfresh } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import type { Translate } from '../../lib/text/i18n';
import { idOfRow, inFlightScheduleKeys, rowsNamed } from './bookkeeping';
import { fireScheduleRows, rearm } from './firing';
import { settleMissed } from './missed';
import { loadScheduleRows, refreshSchedules } from './rows';
import { runnerEnv } from './runner';

/* What the user can do with schedules. Each action also answers the missed popup, for its own rows only. */

type Keys = readonly ScheduleKey[];

const t: Translate = (key, values) => i18next.t(key, { ns: 'workspace', ...values });

interface ScheduleResult extends ScheduleRequest {
  ok: boolean;
}

/** One after the other; a failed request does not stop the rest. */
export async function createSchedulePlan(requests: readonly ScheduleRequest[]): Promise<ScheduleResult[]> {
  const results: ScheduleResult[] = [];
  for (const request of requests) {
    const ok = await postSchedule(request).then(
      () => true,
      (error) => {
        if (leftFileIn(error)) notify.error(describeServerError(error, t));
        return false;
      },
    );
    results.push({ ...request, ok });
  }
  await refreshSchedules();
  return results;
}

export async function reschedule(keys: Keys, time: ScheduleTime): Promise<{ moved: number; ok: boolean }> {
  const movedKeys = await moveSchedules(keys, time).catch(() => null);
  const [requested, moved] = [keys.length, movedKeys?.length ?? 0];
  if (!movedKeys) notify.error(t('schedule.rescheduleFailed'));
  else if (moved === 0) notify.warning(t('schedule.rescheduleNoneMoved'));
  else if (moved < requested) notify.warning(t('schedule.rescheduleShortfall', { moved, requested }));
  settleMissed(movedKeys ?? []);
  await refreshSchedules();
  return { moved, ok: movedKeys !== null };
}

/**
 * `chosen` are the numbers of the files, where it was they that somebody chose. False when some are sent all the same,
 * which the user is told here.
 */
export async function clearSchedules(keys: Keys, chosen?: FileNumbers): Promise<boolean> {
  const paths = keys.map(({ filePath }) => filePath);
  const count = await deleteSchedules(keys, numbersAmong(paths, chosen));
  if (count > 0) notify.warning(t('schedule.clearedTooLate', { count }));
  settleMissed(keys);
  await refreshSchedules();
  return count === 0;
}

export async function snooze(keys: Keys): Promise<void> {
  await snoozeSchedules(keys);
  settleMissed(keys);
  await refreshSchedules();
}

/** Whatever their time. Rows that are not ready are left to the ticks, those of a switched-off agency as they are. */
export async function submitNow(keys: Keys): Promise<void> {
  const [{ settings, switches }, all] = await Promise.all([readSettingsAfresh(), loadScheduleRows()]);
  const waiting = rowsNamed(all, keys).filter(
    (row) => ['pending', 'error', 'snoozed'].includes(row.status) && !inFlightScheduleKeys.has(idOfRow(row)),
  );
  const off = TRACKED_AGENCIES.filter((agency) => !switches[agencyKey(agency)]);
  const isOn = ({ agency }: { agency: string }) => !off.some((id) => id === agency);
  for (const agency of off.filter((id) => waiting.some((row) => row.agency === id))) {
    notify.warning(t('settings:errors.agencyDisabled', { agency: AGENCIES[agency].name }));
  }
  const rows = waiting.filter(isOn);
  // The claim refuses a snoozed row.
  const snoozed = rows.filter((row) => row.status === 'snoozed');
  await rearm(snoozed);
  const { length: count } = await fireScheduleRows(runnerEnv(), rows, settings);
  if (count > 0) notify.warning(t('schedule.submitNowNotReady', { count }));
  settleMissed(keys.filter(isOn));
  if (snoozed.length > 0) await refreshSchedules();
}

/** For a button that has no words of its own for a failure. */
export function tellIfFails(action: Promise<unknown>): void {
  action.catch((error) => notify.error(describeServerError(error, t)));
}
