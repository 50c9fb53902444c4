import { type ReactElement, useId } from 'react';
import { useTranslation } from 'react-i18next';
import type { ScheduleTime } from '../../../common/jobs/schedule';
import { twoDigits } from '../../../common/local-time';
import { composeScheduleTime, isValidMinute } from '../../lib/agencies/schedule-rules';
import { Field, Input } from '../ui/field';
import { Select } from '../ui/select';

export interface TimeFields {
  date: string;
  hour: string;
  minute: string;
}

export const timeOfFields = ({ date, hour, minute }: TimeFields) => composeScheduleTime(date, hour, minute);

export function fieldsOfTime(time: ScheduleTime): TimeFields {
  return { date: time.slice(0, 10), hour: time.slice(11, 13), minute: time.slice(14, 16) };
}

const HOURS = Array.from({ length: 24 }, (_, hour) => twoDigits(hour));
const MINUTE_SUGGESTIONS = ['00', '10', '20', '30', '40', '50'];

interface ScheduleTimePickerProps {
  value: TimeFields;
  onChange: (value: TimeFields) => void;
  /** Days and hours before it are not offered. */
  floor: ScheduleTime;
}

export function ScheduleTimePicker({ value, onChange, floor }: ScheduleTimePickerProps): ReactElement {
  const { t } = useTranslation('operate');
  const suggestions = useId();
  const { date: minDate, hour: nowHour } = fieldsOfTime(floor);
  return (
    <div className="grid grid-cols-[2fr_1fr_1fr] gap-2">
      <Field label={t('schedule.dateLabel')}>
        <Input
          type="date"
          min={minDate}
          max="9999-12-31"
          value={value.date}
          onChange={({ target }) => onChange({ ...value, date: target.value })}
        />
      </Field>
      <Field label={t('schedule.hourLabel')}>
        <Select
          value={value.hour}
          onValueChange={(hour) => onChange({ ...value, hour })}
          options={HOURS.map((hour) => ({
            value: hour,
            label: hour,
            disabled: value.date === minDate && hour < nowHour,
          }))}
        />
      </Field>
      <div className="group relative">
        <Field label={t('schedule.minuteLabel')}>
          <Input
            inputMode="numeric"
            aria-controls={suggestions}
            invalid={!isValidMinute(value.minute)}
            value={value.minute}
            onChange={({ target }) => onChange({ ...value, minute: target.value })}
          />
        </Field>
        <div
          id={suggestions}
          className="floating absolute end-0 top-full z-10 mt-1 hidden p-0.5 group-focus-within:flex"
        >
          {MINUTE_SUGGESTIONS.map((minute) => (
            <button
              key={minute}
              type="button"
              tabIndex={-1}
              className="rounded-sm px-2 py-1 tabular-nums hover:bg-hover"
              // The list is there while the field has the focus, which must last until the click is complete.
              onMouseDown={(event) => event.preventDefault()}
              onClick={({ currentTarget }) => {
                onChange({ ...value, minute });
                currentTarget.closest<HTMLElement>('[role="dialog"]')?.focus();
              }}
            >
              {minute}
            </button>
          ))}
        </div>
      </div>
    </div>
  );
}
