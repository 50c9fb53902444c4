import type { ReactElement } from 'react';
import { TRACKED_AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_SHORT_NAMES } from '../../lib/agencies/agency-names';
import { isSubmittedOrApproved, type SchedulableFile } from '../../lib/agencies/schedule-rules';
import type { Translate } from '../../lib/text/i18n';

/** In degrees, clockwise from the right. */
const SCHEDULE_CLOCK_SEGMENTS = {
  adobe: { from: -147, to: -33, color: '#1473e6' },
  shutterstock: { from: -27, to: 87, color: '#ee2737' },
  getty: { from: 93, to: 207, color: '#22c55e' },
};
const [IDLE_COLOR, ERROR_COLOR, RADIUS] = ['#9ca3af33', '#dc2626', 8.5];
const FACE =
  '<circle cx="12" cy="12" r="5" fill="#fff" stroke="#cbd5e1" stroke-width=".5"/>' +
  '<path d="M12 8.6V12h2.6" stroke="#0f172a" stroke-width="2"/><circle cx="12" cy="12" r="1.2" fill="#0f172a"/>';

interface ScheduleClockBadgeProps {
  file: SchedulableFile;
  isAgencyEnabled?: (agency: TrackedAgency) => boolean;
  t: Translate;
}

/** A clock with an arc for each agency that the file is still to go to. */
export function ScheduleClockBadge({
  file,
  isAgencyEnabled,
  t,
}: ScheduleClockBadgeProps): ReactElement | null {
  const entryOf = (agency: TrackedAgency) =>
    isSubmittedOrApproved(file, agency) ? undefined : file.scheduled?.[agency];
  const lines = TRACKED_AGENCIES.flatMap((agency) => {
    const entry = entryOf(agency);
    if (!entry) return [];
    const waiting = isAgencyEnabled?.(agency) === false ? 'clockDisabledLine' : 'clockAgencyLine';
    const values = { agency: AGENCY_SHORT_NAMES[agency], date: entry.scheduledAt };
    return t(`workspace:schedule.${entry.status === 'error' ? 'clockErrorLine' : waiting}`, values);
  });
  if (lines.length === 0) return null;

  const arcs = TRACKED_AGENCIES.map((agency) => {
    const { from, to, color } = SCHEDULE_CLOCK_SEGMENTS[agency];
    const entry = entryOf(agency);
    const stroke = entry?.status === 'error' ? ERROR_COLOR : entry ? color : IDLE_COLOR;
    return `<path d="M${pointAt(from)}A${RADIUS} ${RADIUS} 0 0 1 ${pointAt(to)}" stroke="${stroke}" stroke-width="3"/>`;
  });
  // A background, like the other marks: an svg element in each of hundreds of tiles would slow scrolling down.
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke-linecap="round" stroke-linejoin="round">${arcs.join('')}${FACE}</svg>`;
  return (
    <span
      className="mt-px size-4.5 flex-none rounded-full bg-black/45"
      style={{ backgroundImage: `url("data:image/svg+xml,${encodeURIComponent(picture)}")` }}
      title={[t('workspace:schedule.clockTooltipHeader'), ...lines].join('\n')}
    />
  );
}

function pointAt(degrees: number): string {
  const angle = (degrees * Math.PI) / 180;
  return [Math.cos(angle), Math.sin(angle)].map((part) => (12 + RADIUS * part).toFixed(2)).join(' ');
}
