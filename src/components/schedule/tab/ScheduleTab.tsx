import { CalendarClock } from 'lucide-react';
import { type ReactElement, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { useScheduleTimeNow } from '../../../lib/agencies/schedule-clock';
import {
  bucketScheduleRows,
  groupScheduleRowsByAgencyDay,
  isSubmittedOrApproved,
  type ScheduleBucket,
  type ScheduleRow,
} from '../../../lib/agencies/schedule-rules';
import { settingOrDefault, useSettings } from '../../../lib/settings/settings';
import { cachedFile } from '../../../processing/schedule/environment';
import { useScheduleRows } from '../../../processing/schedule/rows';
import { Switch } from '../../ui/choices';
import { EmptyState } from '../../ui/display';
import { ClearSchedulesButton } from '../row-controls';
import { ScheduleZoneNote } from '../ScheduleZoneNote';
import { type RowLook, ScheduleGroupRow } from './ScheduleGroupRow';

const SECTIONS: readonly ScheduleBucket[] = ['overdue', 'today', 'upcoming', 'error'];
const SWITCHES = [
  { setting: 'autoSubmitExpired', text: 'schedule.autoSubmitExpired' },
  { setting: 'scheduleAutoRunAi', text: 'schedule.autoRunAi' },
];

/** Everything that is scheduled, by agency and day. */
export function ScheduleTab({ onRevealFile }: { onRevealFile?: (path: string) => void }): ReactElement {
  const { t } = useTranslation('workspace');
  const { settings, updateSetting } = useSettings();
  const rows = useScheduleRows();
  const now = useScheduleTimeNow();
  const partitions = useMemo(() => bucketScheduleRows(rows ?? [], now), [rows, now]);
  const sections = SECTIONS.filter((section) => partitions[section].length > 0);
  const isOn = (setting: string) => settingOrDefault(settings, setting) === 'true';
  const look = { now, autoRunAi: isOn('scheduleAutoRunAi'), onRevealFile };
  return (
    <div className="flex h-full min-h-0 flex-1 flex-col overflow-y-auto">
      <div className="flex flex-col gap-2.5 border-b px-2 py-2.5">
        <ScheduleZoneNote />
        {SWITCHES.map(({ setting, text }) => (
          <div key={setting}>
            <Switch checked={isOn(setting)} onCheckedChange={(on) => void updateSetting(setting, String(on))}>
              {t(text)}
            </Switch>
            <p className="mt-0.5 text-xs text-muted-foreground">{t(`${text}Hint`)}</p>
          </div>
        ))}
      </div>
      {rows && sections.length === 0 && <EmptyState icon={<CalendarClock />} title={t('schedule.empty')} />}
      {sections.map((section) => (
        <Section key={section} rows={partitions[section]} look={{ ...look, section }} />
      ))}
    </div>
  );
}

function isScheduleRowFinished(row: ScheduleRow): boolean {
  return row.status === 'done' || isSubmittedOrApproved(cachedFile(row.file_path) ?? {}, row.agency);
}

function Section({ rows, look }: { rows: readonly ScheduleRow[]; look: RowLook }): ReactElement {
  const { t } = useTranslation('workspace');
  const { groups, finished, doneGroups } = useMemo(() => {
    const finished = new Set(rows.filter(isScheduleRowFinished));
    const groups = groupScheduleRowsByAgencyDay(rows);
    const doneGroups = groups.filter((group) => group.rows.every((row) => finished.has(row)));
    return { groups, finished: finished.size, doneGroups };
  }, [rows]);
  const outstanding = rows.length - finished;
  const label = t(`schedule.section.${look.section}`);
  return (
    <section aria-label={label} className="flex-none">
      <header className="sticky top-0 z-1 flex min-h-7 flex-wrap items-center gap-x-1.5 border-b bg-muted px-2 text-xs">
        <h3 className="me-auto font-semibold">{label}</h3>
        {doneGroups.length > 0 && (
          <ClearSchedulesButton
            keys={doneGroups.flatMap(({ keys }) => keys)}
            label={t('schedule.clearAllDone')}
          />
        )}
        <span className="text-muted-foreground tabular-nums">
          {finished > 0 ? t('schedule.countSplit', { outstanding, finished }) : outstanding}
        </span>
      </header>
      {groups.map((group) => (
        <ScheduleGroupRow
          key={group.agency + group.date}
          group={group}
          isDone={doneGroups.includes(group)}
          look={look}
        />
      ))}
    </section>
  );
}
