import { memo, type ReactElement } from 'react';
import { useMissedRows } from '../../processing/schedule/missed';
import { atFirstUse } from '../common/at-first-use';
import { useScheduleRequest } from './schedule-request';

const ScheduleDialog = atFirstUse(async () => (await import('./dialog/ScheduleDialog')).ScheduleDialog);
const MissedSchedulesPopup = atFirstUse(
  async () => (await import('./MissedSchedulesPopup')).MissedSchedulesPopup,
);

/** The two dialogs of the schedule, loaded when they are first needed. */
export const ScheduleHost = memo(function ScheduleHost(): ReactElement {
  const request = useScheduleRequest();
  const missed = useMissedRows();
  return (
    <>
      {request && <ScheduleDialog {...request} />}
      {missed.length > 0 && <MissedSchedulesPopup rows={missed} />}
    </>
  );
});
