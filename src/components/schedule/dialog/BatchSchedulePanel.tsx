import { type ReactElement, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { normalizePath } from '../../../../common/paths';
import { AGENCY_LABEL_KEYS } from '../../../lib/agencies/agency-names';
import { type ScheduleRow, scheduleDatePart } from '../../../lib/agencies/schedule-rules';
import { numbersAmong } from '../../../lib/files/numbers';
import { toNormalizedPathSet } from '../../../lib/files/paths';
import { notify } from '../../../lib/shell/toast';
import { createSchedulePlan } from '../../../processing/schedule/actions';
import {
  type BatchPlan,
  firstPlanDate,
  noonOf,
  type PlanField,
  planScheduleBatches,
  shuffled,
} from '../../../processing/schedule/batch-plan';
import { Checkbox } from '../../ui/choices';
import { ScrollArea } from '../../ui/display';
import { Field, Input } from '../../ui/field';
import { ScheduleTimePicker, type TimeFields, timeOfFields } from '../ScheduleTimePicker';
import { closeScheduleDialog } from '../schedule-request';
import { type AgencyChoice, type PanelProps, ScheduleAgencyPicker, ScheduleForm } from './panel';

const WEEKDAY_ORDER = [1, 2, 3, 4, 5, 6, 0];
const FIGURES: readonly { field: PlanField; label: string }[] = [
  { field: 'batches', label: 'schedule.batchCountLabel' },
  { field: 'perBatch', label: 'schedule.perBatchLabel' },
  { field: 'finishBy', label: 'schedule.finishByLabel' },
];

type AgencyPlan = AgencyChoice & BatchPlan;

const isActive = ({ status }: ScheduleRow) =>
  status === 'pending' || status === 'firing' || status === 'snoozed';

function firstStart({ scheduleRows, ticked, now }: PanelProps, initialTime: TimeFields): TimeFields {
  const times = scheduleRows
    .filter((row) => isActive(row) && ticked.some(({ agency }) => agency === row.agency))
    .map((row) => row.scheduled_at);
  return { ...initialTime, date: firstPlanDate(times, now, initialTime) };
}

export function BatchSchedulePanel(
  props: PanelProps & { paths: string[]; initialTime: TimeFields },
): ReactElement {
  const { choices, ticked, scheduleRows, paths } = props;
  const { t } = useTranslation('operate');
  const [start, setStart] = useState(() => firstStart(props, props.initialTime));
  const [figure, setFigure] = useState({ editedField: 'batches' as PlanField, value: '1' });
  const [allowedWeekdays, setWeekdays] = useState(() => WEEKDAY_ORDER.map(() => true));
  const [skipsOccupied, setSkipsOccupied] = useState(false);
  const [isRandom, setRandom] = useState(false);

  // The days of the dialog's own files become free when the plan replaces them.
  const otherRows = useMemo(() => {
    const own = toNormalizedPathSet(paths);
    return scheduleRows.filter((row) => isActive(row) && !own.has(normalizePath(row.file_path)));
  }, [scheduleRows, paths]);
  const occupiedAt = (agency: TrackedAgency) =>
    new Set(
      otherRows.filter((row) => row.agency === agency).map((row) => scheduleDatePart(row.scheduled_at)),
    );

  const plans: AgencyPlan[] = choices
    .filter((choice) => ticked.includes(choice))
    .map((choice) => ({
      ...choice,
      ...planScheduleBatches({
        ...figure,
        total: choice.paths.length,
        startDate: start.date,
        allowedWeekdays,
        occupiedDates: skipsOccupied ? occupiedAt(choice.agency) : undefined,
      }),
    }));
  const valid = plans.filter(({ invalid }) => !invalid);
  const problem = plans.find(({ invalid }) => invalid && invalid !== 'emptyTotal')?.invalid;
  const [largest] = plans.toSorted((a, b) => b.paths.length - a.paths.length);
  const timeAt = (date = '') => timeOfFields({ ...start, date });
  const [firstDate] = valid.map(({ entries }) => entries[0]?.date).sort();

  const send = async () => {
    const order = isRandom ? shuffled(paths) : paths;
    const requests = valid.flatMap((plan) => {
      const eligible = new Set(plan.paths);
      const left = order.filter((path) => eligible.has(path));
      return plan.entries.map(({ date, count }) => {
        const filePaths = left.splice(0, count);
        const numbers = numbersAmong(filePaths, props.numbers);
        return { agency: plan.agency, filePaths, numbers, scheduledAt: timeAt(date) ?? '' };
      });
    });
    const failed = (await createSchedulePlan(requests)).filter(({ ok }) => !ok);
    const total = requests.length;
    if (failed.length === total) return notify.error(t('schedule.batchAllFailed', { count: total }));
    const list = failed
      .map(({ agency, scheduledAt }) => `${agency} ${scheduleDatePart(scheduledAt)}`)
      .join(', ');
    if (list) notify.error(t('schedule.batchPartialFailure', { failed: failed.length, total, list }));
    else notify.success(t('schedule.batchSuccess', { count: total }));
    closeScheduleDialog();
  };

  return (
    <ScheduleForm {...props} targets={problem ? [] : valid} firstTime={timeAt(firstDate)} send={send}>
      <ScheduleTimePicker value={start} onChange={setStart} floor={props.now} />
      <div className="grid grid-cols-[1fr_1fr_2fr] gap-2 items-end">
        {FIGURES.map(({ field, label }) => (
          <Field key={field} label={t(label)}>
            <Input
              {...(field === 'finishBy'
                ? { type: 'date', min: start.date, max: '9999-12-31' }
                : { inputMode: 'numeric' })}
              value={field === figure.editedField ? figure.value : largest?.[field] || ''}
              onChange={({ target }) => setFigure({ editedField: field, value: target.value })}
            />
          </Field>
        ))}
      </div>
      <fieldset className="flex flex-wrap justify-between gap-1.5 text-sm max-sm:grid max-sm:grid-cols-4">
        <legend className="mb-1 text-muted-foreground">{t('schedule.weekdaysLabel')}</legend>
        {WEEKDAY_ORDER.map((day) => (
          <Checkbox
            key={day}
            className="gap-1"
            checked={Boolean(allowedWeekdays[day])}
            onCheckedChange={(on) => setWeekdays(allowedWeekdays.with(day, on))}
          >
            {t(`schedule.weekday${day}`)}
          </Checkbox>
        ))}
      </fieldset>
      <div className="flex flex-col gap-1.5">
        <Checkbox checked={skipsOccupied} onCheckedChange={setSkipsOccupied}>
          {t('schedule.skipOccupiedLabel')}
        </Checkbox>
        <Checkbox checked={isRandom} onCheckedChange={setRandom}>
          {t('schedule.randomOrderLabel')}
        </Checkbox>
      </div>
      <ScheduleAgencyPicker {...props} />
      {problem && (
        <div role="alert" className="text-sm text-destructive">
          {t(`schedule.invalid.${problem}`)}
        </div>
      )}
      <BatchPlanPreview plans={valid} />
    </ScheduleForm>
  );
}

function BatchPlanPreview({ plans }: { plans: readonly AgencyPlan[] }): ReactElement {
  const { t, i18n } = useTranslation('operate');
  const weekday = new Intl.DateTimeFormat(i18n.language, { weekday: 'short' });
  return (
    <div className="flex flex-col gap-1 text-sm">
      <div className="text-muted-foreground">{t('schedule.previewLabel')}</div>
      {plans.length === 0 && t('schedule.previewEmpty')}
      {plans.map(({ agency, entries }) => (
        <div key={agency} className="rounded-md border">
          <div className="border-b px-2 py-1 font-medium">
            {t(AGENCY_LABEL_KEYS[agency])} · {t('schedule.previewBatches', { count: entries.length })}
          </div>
          <ScrollArea tabIndex={0} className="max-h-28 px-2 py-1 tabular-nums">
            <ol>
              {entries.map(({ date, count }, at) => (
                <li key={date} className="flex">
                  <span className="w-10 text-muted-foreground">#{at + 1}</span>
                  <span className="flex-1">{`${date} (${weekday.format(noonOf(date))})`}</span>
                  {t('schedule.previewCount', { count })}
                </li>
              ))}
            </ol>
          </ScrollArea>
        </div>
      ))}
    </div>
  );
}
