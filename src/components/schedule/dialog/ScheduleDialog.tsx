import { type ReactElement, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { ScheduleKey } from '../../../../common/jobs/schedule';
import type { ChosenFiles } from '../../../../common/library/file-numbers';
import { AGENCY_LABEL_KEYS } from '../../../lib/agencies/agency-names';
import { enabledAgencyIds } from '../../../lib/agencies/agency-switches';
import { scheduleTimeNow } from '../../../lib/agencies/schedule-clock';
import {
  allAiBlocked,
  nextWholeHour,
  schedulableFiles,
  scheduleKeysFor,
} from '../../../lib/agencies/schedule-rules';
import { describeServerError } from '../../../lib/client/api';
import { leftFileIn, numbersAmong, numbersOf } from '../../../lib/files/numbers';
import { useAgencyEnabled } from '../../../lib/settings/settings';
import { notify } from '../../../lib/shell/toast';
import { clearSchedules, createSchedulePlan } from '../../../processing/schedule/actions';
import { useScheduleRows } from '../../../processing/schedule/rows';
import { MaybeOnSaleNotice } from '../../common/MaybeOnSaleNotice';
import { Button } from '../../ui/button';
import { Segmented } from '../../ui/choices';
import { Dialog, oneClick } from '../../ui/dialog';
import { ScheduleTimePicker, type TimeFields, timeOfFields } from '../ScheduleTimePicker';
import { closeScheduleDialog, type ScheduleDialogRequest } from '../schedule-request';
import { BatchSchedulePanel } from './BatchSchedulePanel';
import { type PanelProps, ScheduleAgencyPicker, ScheduleForm } from './panel';

/** Folder after folder is often scheduled for the same moment. */
let lastSingleScheduleTime: TimeFields | undefined;

function initialScheduleTime(): TimeFields {
  const last = lastSingleScheduleTime;
  return last && (timeOfFields(last) ?? '') > scheduleTimeNow() ? last : nextWholeHour();
}

export function ScheduleDialog({ files, defaultAgencies }: ScheduleDialogRequest): ReactElement {
  const { t } = useTranslation('operate');
  const switches = useAgencyEnabled();
  const scheduleRows = useScheduleRows() ?? [];
  const [mode, setMode] = useState<'single' | 'batch'>('single');
  const [now, setNow] = useState(() => scheduleTimeNow());
  const [time, setTime] = useState(initialScheduleTime);
  const [tickedIds, setTickedIds] = useState(defaultAgencies);

  const paths = useMemo(() => files.map(({ path }) => path), [files]);
  const choices = useMemo(
    () =>
      enabledAgencyIds(switches).map((agency) => ({
        agency,
        paths: schedulableFiles(files, agency).map(({ path }) => path),
        isAiBlocked: allAiBlocked(files, agency),
      })),
    [files, switches],
  );
  const ticked = tickedIds.flatMap((id) =>
    choices.filter(({ agency, isAiBlocked }) => agency === id && !isAiBlocked),
  );
  const onToggle = (agency: TrackedAgency) =>
    setTickedIds((ids) => (ids.includes(agency) ? ids.filter((id) => id !== agency) : [...ids, agency]));
  const panel: PanelProps = {
    numbers: numbersOf(files),
    choices,
    ticked,
    onToggle,
    scheduleRows,
    now,
    setNow,
  };
  const existing = scheduleKeysFor(
    scheduleRows,
    paths,
    ticked.map(({ agency }) => agency),
  );

  return (
    <Dialog
      open
      width={480}
      closeButton={false}
      onClose={closeScheduleDialog}
      title={t('schedule.title')}
      description={t('schedule.subtitle', { count: files.length })}
    >
      <div className="flex flex-none flex-col gap-3 px-4 pt-3">
        <MaybeOnSaleNotice files={ticked.flatMap(({ agency }) => schedulableFiles(files, agency))} />
        {existing.length > 0 && <ClearExistingSchedules keys={existing} numbers={panel.numbers} />}
        <Segmented
          className="self-start"
          label={t('schedule.title')}
          value={mode}
          onValueChange={setMode}
          options={[
            { value: 'single', label: t('schedule.modeSingle') },
            { value: 'batch', label: t('schedule.modeBatch') },
          ]}
        />
      </div>
      {mode === 'single' ? (
        <SingleSchedulePanel {...panel} time={time} setTime={setTime} />
      ) : (
        <BatchSchedulePanel {...panel} paths={paths} initialTime={time} />
      )}
    </Dialog>
  );
}

function SingleSchedulePanel(props: PanelProps & { time: TimeFields; setTime: (time: TimeFields) => void }) {
  const { t } = useTranslation('operate');
  const targets = props.ticked.filter(({ paths }) => paths.length > 0);
  const scheduledAt = timeOfFields(props.time);

  const send = async () => {
    if (!scheduledAt) return;
    const results = await createSchedulePlan(
      targets.map(({ agency, paths }) => ({
        agency,
        filePaths: paths,
        numbers: numbersAmong(paths, props.numbers),
        scheduledAt,
      })),
    );
    const namesOf = (ok: boolean) =>
      results.flatMap((result) => (result.ok === ok ? t(AGENCY_LABEL_KEYS[result.agency]) : [])).join(', ');
    const [succeeded, failed] = [namesOf(true), namesOf(false)];
    if (!succeeded) return notify.error(t('schedule.allFailed', { failed }));
    if (failed) notify.error(t('schedule.partialFailure', { succeeded, failed }));
    else notify.success(t('schedule.scheduledSuccess', { agencies: succeeded }));
    lastSingleScheduleTime = props.time;
    closeScheduleDialog();
  };

  return (
    <ScheduleForm {...props} targets={targets} firstTime={scheduledAt} send={send}>
      <ScheduleTimePicker value={props.time} onChange={props.setTime} floor={props.now} />
      <ScheduleAgencyPicker {...props} />
    </ScheduleForm>
  );
}

function ClearExistingSchedules({ keys, numbers }: ChosenFiles & { keys: readonly ScheduleKey[] }) {
  const { t } = useTranslation('operate');
  const [step, setStep] = useState<'summary' | 'asking' | 'clearing'>('summary');
  const say = (name: string) => t(`schedule.clearExisting.${name}`, { count: keys.length });

  const clear = async () => {
    setStep('clearing');
    await clearSchedules(keys, numbers).then(
      (areKept) => areKept && notify.success(say('cleared')),
      (error) => notify.error(leftFileIn(error) ? describeServerError(error, t) : say('failed')),
    );
    setStep('summary');
  };

  return (
    <div className="flex flex-wrap items-center justify-end gap-1.5 rounded-md border p-2 text-sm">
      <span className="flex-1 basis-52">{say(step === 'summary' ? 'summary' : 'confirmMessage')}</span>
      {step === 'summary' ? (
        <Button size="sm" onClick={oneClick(() => setStep('asking'))}>
          {say('action')}
        </Button>
      ) : (
        <>
          <Button size="sm" disabled={step === 'clearing'} onClick={oneClick(() => setStep('summary'))}>
            {t('common:button.cancel')}
          </Button>
          <Button size="sm" variant="destructive" busy={step === 'clearing'} onClick={() => void clear()}>
            {say('confirmButton')}
          </Button>
        </>
      )}
    </div>
  );
}
