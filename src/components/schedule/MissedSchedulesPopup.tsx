import { ChevronRight } from 'lucide-react';
import { type ReactElement, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCY_SHORT_LABELS } from '../../lib/agencies/agency-names';
import {
  type AgencyDayGroup,
  groupScheduleRowsByAgencyDay,
  keyOf,
  type ScheduleRow,
  scheduleTimePart,
} from '../../lib/agencies/schedule-rules';
import { fileNameOf } from '../../lib/files/paths';
import { snooze, submitNow, tellIfFails } from '../../processing/schedule/actions';
import { dismissMissed } from '../../processing/schedule/missed';
import { GuardedButton } from '../common/GuardedButton';
import { Button } from '../ui/button';
import { cn } from '../ui/cn';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { ClearSchedulesButton, RescheduleForm } from './row-controls';
import { ScheduleRowList } from './ScheduleRowList';
import { ScheduleZoneNote } from './ScheduleZoneNote';

type Rows = readonly ScheduleRow[];
type OnReschedule = (rows: Rows) => void;

/** Each answer takes its own rows off the list; the popup goes with the last. */
export function MissedSchedulesPopup({ rows }: { rows: Rows }): ReactElement {
  const { t } = useTranslation('workspace');
  const [target, setTarget] = useState<Rows>();
  const dismiss = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      open
      width={600}
      closeButton={false}
      initialFocus={dismiss}
      onClose={dismissMissed}
      title={t('missed.title')}
      description={t('missed.subtitle')}
    >
      {target ? (
        <RescheduleForm rows={target} onDone={() => setTarget(undefined)} />
      ) : (
        <>
          <DialogBody className="flex flex-col gap-2">
            <ScheduleZoneNote />
            <div className="text-sm text-muted-foreground">{t('missed.snoozeHint')}</div>
            <div className="max-h-[50vh] divide-y overflow-y-auto rounded-md border">
              {groupScheduleRowsByAgencyDay(rows).map((group) => (
                <MissedScheduleGroup key={group.agency + group.date} group={group} onReschedule={setTarget} />
              ))}
            </div>
          </DialogBody>
          <DialogFooter>
            <Button onClick={() => setTarget(rows)}>{t('missed.rescheduleAll')}</Button>
            <Button ref={dismiss} onClick={dismissMissed}>
              {t('missed.dismiss')}
            </Button>
          </DialogFooter>
        </>
      )}
    </Dialog>
  );
}

function MissedScheduleGroup(props: { group: AgencyDayGroup; onReschedule: OnReschedule }): ReactElement {
  const { agency, date, rows } = props.group;
  const { t } = useTranslation('workspace');
  const [isOpen, setOpen] = useState(false);
  const summary = t('missed.groupSummary', {
    agency: AGENCY_SHORT_LABELS[agency] ?? agency,
    date,
    count: rows.length,
  });
  return (
    <section aria-label={summary} className="p-1.5">
      <div className="flex flex-wrap items-center gap-1">
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex flex-1 items-center gap-1 font-medium whitespace-nowrap"
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight aria-hidden className={cn('size-3.5', isOpen && 'rotate-90')} />
          {summary}
        </button>
        <Answers rows={rows} onReschedule={props.onReschedule} />
      </div>
      {isOpen && (
        <ScheduleRowList rows={rows}>
          {(row) => (
            <div className="flex flex-wrap items-center gap-1 ps-4.5 pt-1 text-sm">
              <span className="min-w-20 flex-1 truncate" title={row.file_path}>
                {fileNameOf(row.file_path)}
              </span>
              <span className="pe-1 text-muted-foreground tabular-nums">
                {scheduleTimePart(row.scheduled_at)}
              </span>
              <Answers rows={[row]} onReschedule={props.onReschedule} />
            </div>
          )}
        </ScheduleRowList>
      )}
    </section>
  );
}

function Answers({ rows, onReschedule }: { rows: Rows; onReschedule: OnReschedule }): ReactElement {
  const { t } = useTranslation('workspace');
  const keys = rows.map(keyOf);
  return (
    <div className="flex flex-wrap gap-1 max-sm:*:px-1.5 max-sm:*:text-xs">
      <GuardedButton size="sm" onClick={() => tellIfFails(submitNow(keys))}>
        {t('missed.submitNow')}
      </GuardedButton>
      <GuardedButton size="sm" onClick={() => onReschedule(rows)}>
        {t('missed.reschedule')}
      </GuardedButton>
      <GuardedButton size="sm" onClick={() => tellIfFails(snooze(keys))}>
        {t('missed.snooze')}
      </GuardedButton>
      <ClearSchedulesButton keys={keys} label={t('missed.clear')} />
    </div>
  );
}
