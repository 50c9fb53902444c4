import { CalendarClock } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_COLORS } from '../../lib/agencies/agency-colors';
import { useSubmitLocks } from '../../processing/submit/run-lock';
import { SMALL_SIGN } from '../common/GuardedButton';
import { filesOfScope, scopeInView } from '../submit/entry-points';
import { useAgencyOffer } from '../submit/submit-source';
import { Button, IconButton } from '../ui/button';
import { openScheduleDialog } from './schedule-request';

const scheduleInView = (agency: TrackedAgency) => openScheduleDialog(filesOfScope(scopeInView()), [agency]);

/** On an agency's card. */
export function ScheduleIconButton({ agency }: { agency: TrackedAgency }): ReactElement {
  const { t } = useTranslation('operate');
  return (
    <IconButton
      label={t('schedule.button')}
      variant="secondary"
      className={SMALL_SIGN}
      onClick={() => scheduleInView(agency)}
    >
      <CalendarClock className={AGENCY_COLORS[agency].name} />
    </IconButton>
  );
}

/** In an agency's tab. */
export function ScheduleButton({ agency }: { agency: TrackedAgency }): ReactElement {
  const { t } = useTranslation('operate');
  const isLocked = useSubmitLocks()[agency];
  const { isBlocked } = useAgencyOffer(agency);
  return (
    <Button className="text-xs" disabled={isLocked || isBlocked} onClick={() => scheduleInView(agency)}>
      <CalendarClock aria-hidden />
      {t('schedule.button')}
    </Button>
  );
}
