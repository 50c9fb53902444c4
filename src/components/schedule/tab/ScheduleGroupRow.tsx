import { ChevronRight } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ScheduleTime } from '../../../../common/jobs/schedule';
import { AGENCY_COLORS } from '../../../lib/agencies/agency-colors';
import { AGENCY_SHORT_LABELS } from '../../../lib/agencies/agency-names';
import {
  type AgencyDayGroup,
  isScheduleRowReady,
  type ScheduleBucket,
  type ScheduleRow,
  scheduleTimePart,
} from '../../../lib/agencies/schedule-rules';
import { fileNameOf } from '../../../lib/files/paths';
import { hasTextSelection } from '../../../lib/shell/text-selection';
import { type Translate, translateErrorCode } from '../../../lib/text/i18n';
import { submitNow, tellIfFails } from '../../../processing/schedule/actions';
import { GuardedButton } from '../../common/GuardedButton';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Dialog } from '../../ui/dialog';
import { Badge, type Tone } from '../../ui/display';
import { ClearSchedulesButton, RescheduleForm } from '../row-controls';
import { ScheduleRowList } from '../ScheduleRowList';

/** What the rows of a section share. */
export interface RowLook {
  section: ScheduleBucket;
  now: ScheduleTime;
  autoRunAi: boolean;
  onRevealFile?: (path: string) => void;
}

interface ScheduleGroupRowProps {
  group: AgencyDayGroup;
  isDone: boolean;
  look: RowLook;
}

export function ScheduleGroupRow({ group, isDone, look }: ScheduleGroupRowProps): ReactElement {
  const { agency, date, rows, keys } = group;
  const { t } = useTranslation('workspace');
  const [isOpen, setOpen] = useState(false);
  const [isRescheduling, setRescheduling] = useState(false);
  const state = isDone ? 'done' : rows.some((row) => row.status === 'firing') && 'submitting';
  // Rows of an earlier version may name an agency that is gone.
  const colors = AGENCY_COLORS[agency] ?? { dot: 'bg-muted-foreground', name: 'text-muted-foreground' };
  const name = AGENCY_SHORT_LABELS[agency] ?? agency;
  return (
    <article aria-label={`${name} ${date}`} className="border-b">
      <div className="flex flex-wrap items-center justify-end gap-1 px-1.5 py-1">
        <button
          type="button"
          title={t(isOpen ? 'schedule.collapse' : 'schedule.expand')}
          aria-expanded={isOpen}
          className="flex h-6 flex-auto items-center gap-1.5 text-sm whitespace-nowrap tabular-nums"
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight aria-hidden className={cn('size-3.5 text-muted-foreground', isOpen && 'rotate-90')} />
          <span className={cn('size-2 rounded-full', colors.dot)} />
          <span className={cn('font-medium', colors.name)}>{name}</span>
          {date}
          <span className="text-muted-foreground">({rows.length})</span>
        </button>
        <div className="flex flex-wrap items-center justify-end gap-0.5 [&>button]:px-1.5 [&>button]:text-xs">
          {state ? (
            <Badge tone={STATE_TONES[state]}>{t(`schedule.${state}`)}</Badge>
          ) : (
            <>
              <GuardedButton size="sm" onClick={() => tellIfFails(submitNow(keys))}>
                {t(look.section === 'error' ? 'schedule.retry' : 'schedule.submitNow')}
              </GuardedButton>
              <Button size="sm" onClick={() => setRescheduling(true)}>
                {t('schedule.reschedule')}
              </Button>
            </>
          )}
          <ClearSchedulesButton keys={keys} />
        </div>
      </div>
      {isOpen && (
        <ScheduleRowList rows={rows}>{(row) => <FileRow row={row} look={look} t={t} />}</ScheduleRowList>
      )}
      {isRescheduling && (
        <Dialog
          open
          closeButton={false}
          title={t('schedule.reschedule')}
          onClose={() => setRescheduling(false)}
        >
          {/* A file that is done would go again, perhaps one whose mark was cleared to correct it. */}
          <RescheduleForm
            rows={rows.filter(({ status }) => status !== 'done')}
            onDone={() => setRescheduling(false)}
          />
        </Dialog>
      )}
    </article>
  );
}

const STATE_TONES = {
  done: 'success',
  failed: 'danger',
  submitting: 'accent',
  snoozed: 'neutral',
  overdue: 'warning',
  scheduled: 'info',
} satisfies Record<string, Tone>;

function scheduleRowState(
  { status, scheduled_at }: ScheduleRow,
  now: ScheduleTime,
): keyof typeof STATE_TONES {
  if (status === 'done' || status === 'snoozed') return status;
  if (status === 'error') return 'failed';
  if (status === 'firing') return 'submitting';
  return scheduled_at <= now ? 'overdue' : 'scheduled';
}

function FileRow({ row, look, t }: { row: ScheduleRow; look: RowLook; t: Translate }): ReactElement {
  const state = scheduleRowState(row, look.now);
  const isWaiting = state !== 'done' && state !== 'submitting';
  const Frame = look.onRevealFile ? 'button' : 'div';
  return (
    <Frame
      className={cn(
        'block w-full ps-6.5 pe-2 text-start text-sm select-text',
        look.onRevealFile && 'hover:bg-hover',
      )}
      // A click without a pointer comes from the keyboard, and marks no text.
      onClick={({ detail }) => (detail === 0 || !hasTextSelection()) && look.onRevealFile?.(row.file_path)}
    >
      <span className="flex flex-wrap items-center justify-end gap-x-1">
        <span className="flex-1 basis-20 truncate leading-6" title={row.file_path}>
          {fileNameOf(row.file_path)}
        </span>
        <span className="flex h-6 items-center gap-1">
          {look.section === 'today' && (
            <span className="text-xs text-muted-foreground tabular-nums">
              {t('schedule.atHour', { time: scheduleTimePart(row.scheduled_at) })}
            </span>
          )}
          {isWaiting && !isScheduleRowReady(row, look.autoRunAi) && (
            <Badge tone="warning">{t('schedule.notReady')}</Badge>
          )}
          <Badge tone={STATE_TONES[state]}>{t(`schedule.${state}`)}</Badge>
        </span>
      </span>
      {row.status === 'error' && row.last_error && (
        <span className="block pb-1 text-xs text-destructive">{translateErrorCode(row.last_error, t)}</span>
      )}
    </Frame>
  );
}
