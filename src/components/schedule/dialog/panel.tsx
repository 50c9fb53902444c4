import { useQuery } from '@tanstack/react-query';
import { type ReactElement, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { ScheduleTime } from '../../../../common/jobs/schedule';
import type { ChosenFiles } from '../../../../common/library/file-numbers';
import { AGENCY_LABEL_KEYS } from '../../../lib/agencies/agency-names';
import { shutterstockPreflight } from '../../../lib/agencies/preflight';
import { scheduleTimeNow } from '../../../lib/agencies/schedule-clock';
import { pendingScheduledPaths, type ScheduleRow } from '../../../lib/agencies/schedule-rules';
import { Button } from '../../ui/button';
import { Checkbox } from '../../ui/choices';
import { DialogBody, DialogFooter, oneClick } from '../../ui/dialog';
import { Notice } from '../../ui/display';
import { ScheduleZoneNote } from '../ScheduleZoneNote';
import { closeScheduleDialog } from '../schedule-request';

/* What the two modes of the dialog share. */

export interface AgencyChoice {
  agency: TrackedAgency;
  /** Of the files that can still go there. */
  paths: string[];
  isAiBlocked: boolean;
}

export interface PanelProps extends ChosenFiles {
  /** Of the agencies that are switched on. */
  choices: readonly AgencyChoice[];
  /** In the order of ticking, without the blocked ones. */
  ticked: readonly AgencyChoice[];
  onToggle: (agency: TrackedAgency) => void;
  scheduleRows: readonly ScheduleRow[];
  /** The present minute, as of the last look at the clock. */
  now: ScheduleTime;
  setNow: (now: ScheduleTime) => void;
}

export function ScheduleAgencyPicker({ choices, ticked, onToggle }: PanelProps): ReactElement {
  const { t } = useTranslation('operate');
  return (
    <fieldset className="flex flex-col gap-1.5">
      <legend className="mb-1 text-sm text-muted-foreground">{t('schedule.agenciesLabel')}</legend>
      {choices.map((choice) => (
        <div key={choice.agency} className="flex flex-wrap items-center justify-end gap-x-3">
          <Checkbox
            className="me-auto"
            checked={ticked.includes(choice)}
            disabled={choice.isAiBlocked}
            onCheckedChange={() => onToggle(choice.agency)}
          >
            {t(AGENCY_LABEL_KEYS[choice.agency])}
          </Checkbox>
          {choice.agency === 'shutterstock' && <MissingCategories paths={choice.paths} />}
          <span className="text-sm text-muted-foreground">
            {choice.isAiBlocked
              ? t('ai.blocked')
              : t('schedule.eligibleCount', { count: choice.paths.length })}
          </span>
        </div>
      ))}
    </fieldset>
  );
}

/** Shutterstock refuses these files, and at that hour nobody may be there to hear it. */
function MissingCategories({ paths }: { paths: string[] }): ReactElement | null {
  const { t } = useTranslation('submission');
  const { data } = useQuery({
    queryKey: ['missing-categories', paths],
    queryFn: () => shutterstockPreflight({ files: paths }),
    gcTime: 0,
    retry: false,
  });
  if (!data || data.missing.length === 0) return null;
  return (
    <span className="text-sm text-warning">
      {t('missingCategoryWarning.title', { count: data.missing.length })}
    </span>
  );
}

interface ScheduleFormProps extends PanelProps {
  /** None while the form cannot be sent. */
  targets: readonly AgencyChoice[];
  firstTime: ScheduleTime | undefined;
  send: () => Promise<void>;
  children: ReactNode;
}

/** A mode's fields with the way to the server: the look at the clock and the warning of overwrites. */
export function ScheduleForm(props: ScheduleFormProps): ReactElement {
  const { targets, firstTime, scheduleRows, now } = props;
  const { t } = useTranslation('operate');
  const [overwrites, setOverwrites] = useState(0);
  const [isBusy, setBusy] = useState(false);
  const isPast = firstTime !== undefined && firstTime <= now;

  const confirm = async () => {
    // The dialog may have stood open over lunch, and a time that has passed would send the files at once.
    const present = scheduleTimeNow();
    props.setNow(present);
    if (!firstTime || firstTime <= present) return setOverwrites(0);
    const count = targets.flatMap(({ agency, paths }) =>
      pendingScheduledPaths(scheduleRows, paths, agency),
    ).length;
    if (count > 0 && overwrites === 0) return setOverwrites(count);
    setBusy(true);
    await props.send();
    setBusy(false);
    setOverwrites(0);
  };

  return (
    <>
      <DialogBody className="flex flex-col gap-3.5">
        <ScheduleZoneNote />
        {overwrites > 0 ? (
          <Notice tone="warning">{t('schedule.overwriteWarning', { count: overwrites })}</Notice>
        ) : (
          props.children
        )}
      </DialogBody>
      <DialogFooter note={isPast && <span role="alert">{t('workspace:schedule.reschedulePastReason')}</span>}>
        <Button disabled={isBusy} onClick={overwrites > 0 ? () => setOverwrites(0) : closeScheduleDialog}>
          {t('common:button.cancel')}
        </Button>
        <Button
          variant="primary"
          busy={isBusy}
          disabled={!firstTime || isPast || targets.length === 0}
          onClick={oneClick(() => void confirm())}
        >
          {t(overwrites > 0 ? 'schedule.overwriteConfirm' : 'schedule.confirm')}
        </Button>
      </DialogFooter>
    </>
  );
}
