import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { AUTO_SUBMIT_BADGES, getEnabledAgencies } from '../../lib/agencies/auto-submit-config';
import { useAutoSubmitMarks, useIsAutoSubmitOn } from '../../processing/submit/auto-submit';
import { cn } from '../ui/cn';

/** One for each agency that the folder is marked for, itself or through a folder above. */
export function AutoSubmitBadges({ folder }: { folder: string }): ReactElement[] {
  const marks = useAutoSubmitMarks();
  const isOn = useIsAutoSubmitOn();
  // Only the files of the marked folder itself are sent.
  return getEnabledAgencies(marks, folder).map((agency) => (
    <AutoSubmitBadge key={agency} agency={agency} isOn={isOn && Boolean(marks[folder]?.[agency])} />
  ));
}

/** The arrow of a submission, wide enough to carry the agency's letter. */
export function AutoSubmitBadge({ agency, isOn }: { agency: TrackedAgency; isOn: boolean }): ReactElement {
  const { t } = useTranslation('operate');
  const { color, letter } = AUTO_SUBMIT_BADGES[agency];
  return (
    <svg viewBox="0 0 16 16" role="img" className={cn('size-4 flex-none', !isOn && 'opacity-40')}>
      <title>{`Auto-submit: ${agency}${isOn ? '' : ` ${t('auto.notStartedHere')}`}`}</title>
      <path d="M8 0l8 7h-2.5v9h-11V7H0z" fill={color} />
      <text x="8" y="13.5" textAnchor="middle" fontSize="9" fontWeight="800" fill="white">
        {letter}
      </text>
    </svg>
  );
}
