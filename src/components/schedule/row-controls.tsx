import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ScheduleKey } from '../../../common/jobs/schedule';
import { scheduleTimeNow } from '../../lib/agencies/schedule-clock';
import { keyOf, nextWholeHour, type ScheduleRow } from '../../lib/agencies/schedule-rules';
import { clearSchedules, reschedule, tellIfFails } from '../../processing/schedule/actions';
import { ConfirmDialog } from '../common/ConfirmDialog';
import { Button } from '../ui/button';
import { DialogBody, DialogFooter } from '../ui/dialog';
import { fieldsOfTime, ScheduleTimePicker, timeOfFields } from './ScheduleTimePicker';
import { ScheduleZoneNote } from './ScheduleZoneNote';

/* What the tab and the missed popup share. */

export function ClearSchedulesButton({
  keys,
  label,
}: {
  keys: readonly ScheduleKey[];
  label?: string;
}): ReactElement {
  const { t } = useTranslation('workspace');
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      <Button size="sm" variant="ghost" onClick={() => setAsking(true)}>
        {label ?? t('schedule.clear')}
      </Button>
      {isAsking && (
        <ConfirmDialog
          open
          variant="destructive"
          title={t('schedule.clearConfirmTitle')}
          description={t('schedule.clearConfirmBody', { count: keys.length })}
          confirmLabel={t('schedule.clearConfirmAccept')}
          cancelLabel={t('schedule.clearConfirmCancel')}
          onCancel={() => setAsking(false)}
          onConfirm={() => {
            setAsking(false);
            tellIfFails(clearSchedules(keys));
          }}
        />
      )}
    </>
  );
}

/** Body and footer of a dialog that gives rows a new time. */
export function RescheduleForm({
  rows,
  onDone,
}: {
  rows: readonly ScheduleRow[];
  onDone: () => void;
}): ReactElement {
  const { t } = useTranslation('workspace');
  const [earliest = '', ...otherTimes] = [...new Set(rows.map((row) => row.scheduled_at))].sort();
  const [floor, setFloor] = useState(() => scheduleTimeNow());
  const [fields, setFields] = useState(() => (earliest > floor ? fieldsOfTime(earliest) : nextWholeHour()));
  const [reasonKey, setReasonKey] = useState<string>();
  const [isBusy, setBusy] = useState(false);

  const confirm = async () => {
    const [time, now] = [timeOfFields(fields), scheduleTimeNow()];
    if (!time || time <= now) {
      setFloor(now);
      return setReasonKey(time ? 'schedule.reschedulePastReason' : 'schedule.rescheduleInvalidReason');
    }
    setBusy(true);
    const { ok, moved } = await reschedule(rows.map(keyOf), time);
    setBusy(false);
    if (moved > 0) onDone();
    else if (ok) setReasonKey('schedule.rescheduleNoneMoved');
  };

  return (
    <>
      <DialogBody className="flex min-h-36 flex-col gap-3">
        <ScheduleZoneNote />
        <div className="text-muted-foreground">
          {otherTimes.length > 0
            ? t('schedule.rescheduleMixedTimes', { time: earliest, count: otherTimes.length })
            : t('schedule.rescheduleCurrentTime', { time: earliest })}
        </div>
        <ScheduleTimePicker
          value={fields}
          floor={floor}
          onChange={(next) => {
            setFields(next);
            setReasonKey(undefined);
          }}
        />
        {fields.date === fieldsOfTime(floor).date && (
          <div className="text-sm text-muted-foreground">
            {t('schedule.reschedulePastHint', { action: t('schedule.submitNow') })}
          </div>
        )}
        {reasonKey && (
          <div role="alert" className="text-sm text-destructive">
            {t(reasonKey)}
          </div>
        )}
      </DialogBody>
      <DialogFooter>
        <Button onClick={onDone}>{t('common:button.cancel')}</Button>
        <Button variant="primary" busy={isBusy} onClick={() => void confirm()}>
          {t('schedule.reschedule')}
        </Button>
      </DialogFooter>
    </>
  );
}
