import { History, Send } from 'lucide-react';
import { type ReactElement, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { AGENCY_SHORT_NAMES } from '../../../lib/agencies/agency-names';
import { useAgencyEnabled, useSettings } from '../../../lib/settings/settings';
import { useSubmitLocks } from '../../../processing/submit/run-lock';
import { countAsgUnion, resolveAsgTargets } from '../../../processing/submit/submit-to-all';
import { GuardedButton, SMALL_SIGN, START_BUTTON } from '../../common/GuardedButton';
import { ScheduleIconButton } from '../../schedule/ScheduleButton';
import { submitInViewToAll } from '../../submit/entry-points';
import { type AgencyOffer, useSubmitSource } from '../../submit/submit-source';
import { IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { requestAgencySubmit } from '../operate-actions';
import { openAgencyHistory } from '../operate-state';

/** The buttons on an agency's card in the overview. */
export function AgencyCardActions({
  agency,
  offer,
}: {
  agency: TrackedAgency;
  offer: AgencyOffer;
}): ReactElement {
  const { t } = useTranslation('operate');
  const isLocked = useSubmitLocks()[agency];
  const { count, selectedCount, hasRejected } = offer;
  return (
    <div className="flex flex-none items-center gap-1">
      {/* A grey button hears no pointer. */}
      <span className="flex" title={hasRejected ? t('submit.rejected') : undefined}>
        <GuardedButton
          variant="primary"
          className={START_BUTTON}
          busy={isLocked}
          disabled={count === 0}
          onClick={() => void requestAgencySubmit(agency, AGENCY_SHORT_NAMES[agency])}
        >
          {t('status.submitCount', {
            replace: { count: selectedCount > 0 ? `${count}/${selectedCount}` : count },
          })}
        </GuardedButton>
      </span>
      <ScheduleIconButton agency={agency} />
      <IconButton
        label={t('history.open')}
        variant="secondary"
        className={SMALL_SIGN}
        onClick={() => openAgencyHistory(agency)}
      >
        <History />
      </IconButton>
    </div>
  );
}

export function AsgSubmitButton(): ReactElement {
  const { t } = useTranslation('operate');
  const { files, selectedCount, isAiFolder } = useSubmitSource();
  const { settings } = useSettings();
  const switches = useAgencyEnabled();
  const isLocked = useSubmitLocks().asg;
  // Selected files speak for themselves, one by one.
  const aiBlocked = selectedCount === 0 && isAiFolder;
  const plan = useMemo(
    () => resolveAsgTargets({ files, aiBlocked }, { settings, switches }),
    [files, aiBlocked, settings, switches],
  );
  const count = useMemo(() => countAsgUnion(plan), [plan]);
  return (
    <GuardedButton
      variant="primary"
      className={cn(START_BUTTON, 'flex-none')}
      busy={isLocked}
      disabled={count === 0}
      onClick={() => void submitInViewToAll(aiBlocked, plan)}
    >
      {!isLocked && <Send aria-hidden />}
      {t('submit.asg', { count })}
    </GuardedButton>
  );
}
