import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { useForeignScheduleZone, useScheduleTimeNow } from '../../lib/agencies/schedule-clock';
import { Notice } from '../ui/display';

/** On a page whose own clock shows another time than the one that schedules go by. */
export function ScheduleZoneNote(): ReactElement | null {
  const { t } = useTranslation('workspace');
  const zone = useForeignScheduleZone();
  const time = useScheduleTimeNow();
  return zone ? <Notice tone="warning">{t('schedule.otherZone', { zone, time })}</Notice> : null;
}
