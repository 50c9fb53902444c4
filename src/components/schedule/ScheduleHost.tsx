import { lazy, memo, type ReactElement, Suspense } from 'react';
import { useMissedRows } from '../../processing/schedule/missed';
import { useScheduleRequest } from './schedule-request';

const ScheduleDialog = lazy(async () => ({
  default: (await import('./dialog/ScheduleDialog')).ScheduleDialog,
}));
const MissedSchedulesPopup = lazy(async () => ({
  default: (await import('./MissedSchedulesPopup')).MissedSchedulesPopup,
}));

/** The two dialogs of the schedule, loaded when they are first needed. */
export const ScheduleHost = memo(function ScheduleHost(): ReactElement {
  const request = useScheduleRequest();
  const missed = useMissedRows();
  return (
    <>
      <Suspense>{request && <ScheduleDialog {...request} />}</Suspense>
      <Suspense>{missed.length > 0 && <MissedSchedulesPopup rows={missed} />}</Suspense>
    </>
  );
});
