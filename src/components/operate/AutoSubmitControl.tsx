/*
 * Offers the submit button of one agency and, when the selected folder has an enabled entry for
 * it, a menu for the automatic submission. The status of folder and agency decides what the button
 * does: with a countdown it stops the automatic submission, without one it requests a submission
 * of what the agency is offered. The menu hands a number of minutes back, and the control stores
 * it for the folder and the agency. Starting and stopping go through the same toggle in both
 * places.
 */
import { ChevronDown } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_LABEL_KEYS } from '../../lib/agencies/agency-names';
import {
  AUTO_SUBMIT_INTERVAL_PRESETS,
  findAutoSubmitEntry,
  MAX_INTERVAL_MIN,
  useAutoSubmitConfig,
} from '../../lib/agencies/auto-submit-config';
import { toggleAutoSubmit, useAutoSubmitStatus } from '../../processing/submit/auto-submit';
import { useSubmitLocks } from '../../processing/submit/run-lock';
import { GuardedButton, START_BUTTON } from '../common/GuardedButton';
import { AutoSubmitBadge } from '../submit/AutoSubmitBadge';
import { useAgencyOffer } from '../submit/submit-source';
import { Button } from '../ui/button';
import { cn } from '../ui/cn';
import { Input } from '../ui/field';
import { DropdownMenu, MenuItem, MenuLabel, MenuSeparator } from '../ui/menu';
import { useScreen } from '../workspace/state/screen-state';
import { requestAgencySubmit } from './operate-actions';

/**
 * Stands in the custom entry at first when the interval in force is one of the presets.
 */
const FIRST_CUSTOM_MIN = 45;

/** The submit button of an agency's tab. In a folder that is marked for automatic submission, it steers that too. */
export function AutoSubmitControl({ agency }: { agency: TrackedAgency }): ReactElement {
  const { t } = useTranslation('operate');
  const folder = useScreen('selectedFolder');
  const { config, setConfig } = useAutoSubmitConfig();
  // A countdown of null means that no automatic submission is shown for this folder and agency,
  // and the button submits by hand.
  const { running, countdown, isSubmitting } = useAutoSubmitStatus(folder, agency);
  const { count, selectedCount, isBlocked, hasRejected } = useAgencyOffer(agency);
  const isLocked = useSubmitLocks()[agency];
  const entry = folder ? findAutoSubmitEntry(config, folder, agency) : null;
  // An entry that is switched off counts as none: the menu goes away and the button keeps its
  // round corners.
  const mark = entry?.enabled ? entry : null;
  const name = AGENCIES[agency].shortestName;
  const look = cn(START_BUTTON, 'flex-1', mark && 'rounded-e-none');

  // The order matters: a block is named before any number. With nothing selected the count alone
  // is told. With 5 selected and a count of 3, the text gets 3 as actionable and 5 as selected.
  const label = () => {
    if (isBlocked) return t('submit.submitNameBlocked', { name });
    if (selectedCount === 0) return t('submit.submitName', { name, count });
    return t('submit.submitNameSelected', { name, actionable: count, selected: selectedCount });
  };

  // The countdown goes first, so neither a lock, a block nor an empty offer can keep anyone from
  // stopping. While a submission is under way only the text and the animation change; a click
  // still toggles.
  return (
    <div className="flex flex-auto gap-px">
      {countdown !== null ? (
        <GuardedButton
          variant="primary"
          className={look}
          title={t('auto.stopAutoSubmit')}
          onClick={toggleAutoSubmit}
        >
          <span
            aria-hidden
            className={isSubmitting ? 'motion-safe:animate-spin' : 'motion-safe:animate-pulse'}
          >
            <AutoSubmitBadge agency={agency} isOn />
          </span>
          {isSubmitting ? t('auto.submitting') : t('auto.autoCountdown', { agency: name, time: countdown })}
        </GuardedButton>
      ) : (
        // A grey button hears no pointer.
        <span className="flex flex-1" title={hasRejected ? t('submit.rejected') : undefined}>
          <GuardedButton
            variant="primary"
            className={look}
            busy={isLocked}
            disabled={isBlocked || count === 0}
            onClick={() => void requestAgencySubmit(agency, t(AGENCY_LABEL_KEYS[agency]))}
          >
            ↑ {label()}
          </GuardedButton>
        </span>
      )}
      {folder && mark && (
        <IntervalMenu
          running={running}
          interval={mark.intervalMin}
          onChange={(minutes) => setConfig(folder, agency, minutes)}
        />
      )}
    </div>
  );
}

interface IntervalMenuProps {
  running: boolean;
  interval: number;
  /**
   * Gets a preset or a whole number from 1 to MAX_INTERVAL_MIN. Folder and agency are added by the
   * caller.
   */
  onChange: (minutes: number) => void;
}

function IntervalMenu({ running, interval, onChange }: IntervalMenuProps): ReactElement {
  const { t } = useTranslation('operate');
  // Whatever is not a preset is custom, so the dot stands either at a preset or at the custom
  // entry.
  const isCustom = !AUTO_SUBMIT_INTERVAL_PRESETS.includes(interval);
  const [isOpen, setOpen] = useState(false);
  // Kept as text, so that the entry can be empty while somebody types. It becomes a number only in
  // setCustom, and the interval is read here just for the first render.
  const [typed, setTyped] = useState(String(isCustom ? interval : FIRST_CUSTOM_MIN));
  const setCustom = () => {
    // Anything that gives no number, and 0 too, becomes 1: '' parses to NaN, and NaN || 1 is 1.
    // '-5' is raised to 1, '12.7' is cut to 12, and what is above the maximum is lowered to it.
    // The entry's own min and max do not stop such text from being typed.
    const minutes = Math.min(MAX_INTERVAL_MIN, Math.max(1, Number.parseInt(typed, 10) || 1));
    // Shows the corrected number when the menu is opened again.
    setTyped(String(minutes));
    // The entry and its button are no menu items, so the menu is closed from here.
    setOpen(false);
    onChange(minutes);
  };
  const dot = (isChosen: boolean) => (isChosen ? '●' : '○');
  return (
    <DropdownMenu
      align="end"
      open={isOpen}
      onOpenChange={setOpen}
      trigger={
        <Button variant="primary" aria-label={t('auto.cloudAutoSubmit')} className="rounded-s-none px-1.5">
          <ChevronDown aria-hidden />
        </Button>
      }
    >
      <MenuLabel>{t('auto.cloudAutoSubmit')}</MenuLabel>
      <MenuItem onSelect={toggleAutoSubmit}>
        <span className={running ? 'text-destructive' : 'text-success'}>
          {t(running ? 'auto.stopAutoSubmit' : 'auto.startAutoSubmit')}
        </span>
      </MenuItem>
      <MenuSeparator />
      <MenuLabel>{t('auto.interval')}</MenuLabel>
      {AUTO_SUBMIT_INTERVAL_PRESETS.map((minutes) => (
        <MenuItem key={minutes} onSelect={() => onChange(minutes)}>
          {dot(minutes === interval)} {minutes} min
        </MenuItem>
      ))}
      <MenuSeparator />
      <div className="flex items-center gap-1.5 px-2 py-1">
        {dot(isCustom)} {t('auto.custom')}
        <Input
          type="number"
          size="sm"
          min={1}
          max={MAX_INTERVAL_MIN}
          aria-label={t('auto.custom')}
          className="w-16"
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={(event) => {
            // The menu would take a typed digit for the beginning of an entry's name.
            if (event.key !== 'Escape') event.stopPropagation();
            // Typing alone changes no interval; it takes Enter or the button.
            if (event.key === 'Enter') setCustom();
          }}
        />
        min
        <Button size="sm" onClick={setCustom}>
          {t('auto.set')}
        </Button>
      </div>
    </DropdownMenu>
  );
}
