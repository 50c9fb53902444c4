/*
 * Builds two submenus over the enabled agencies: one hands the chosen agency to its caller, the
 * other switches a folder's automatic submission on or off. Both are disabled when no agency is
 * enabled. In both, an agency that refuses AI work cannot be chosen for something marked as
 * AI-generated.
 */
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_COLORS } from '../../lib/agencies/agency-colors';
import { AGENCY_FILE_MENU_KEYS, AGENCY_LABEL_KEYS } from '../../lib/agencies/agency-names';
import { enabledAgencyIds } from '../../lib/agencies/agency-switches';
import {
  autoSubmitEnabledAt,
  DEFAULT_INTERVAL_MIN,
  useAutoSubmitConfig,
} from '../../lib/agencies/auto-submit-config';
import { refusesAiWork } from '../../lib/agencies/schedule-rules';
import { useAgencyEnabled } from '../../lib/settings/settings';
import { MenuItem, MenuSub } from '../ui/menu';

interface SubmitToMenuProps {
  /** Of the file that the menu was opened on. */
  isAiGenerated: boolean;
  /** Adds the number of files to a text. */
  counted: (text: string) => string;
  /**
   * Gets the agency alone; which files are meant is for the caller to know.
   */
  onChoose: (agency: TrackedAgency) => void;
}

/** In the menu of a file. */
export function SubmitToMenu({ isAiGenerated, counted, onChoose }: SubmitToMenuProps): ReactElement {
  const { t } = useTranslation('workspace');
  const agencies = enabledAgencyIds(useAgencyEnabled());
  return (
    <MenuSub label={t('contextMenu.submitTo')} disabled={agencies.length === 0}>
      {agencies.map((agency) => (
        <MenuItem
          key={agency}
          disabled={isAiGenerated && refusesAiWork(agency)}
          onSelect={() => onChoose(agency)}
        >
          {counted(t(AGENCY_FILE_MENU_KEYS[agency]))}
        </MenuItem>
      ))}
    </MenuSub>
  );
}

/** In the menu of a folder. */
export function AutoSubmitMenu({
  folder,
  isAiGenerated,
}: {
  folder: string;
  isAiGenerated: boolean;
}): ReactElement {
  const { t } = useTranslation('workspace');
  const agencies = enabledAgencyIds(useAgencyEnabled());
  // The ticks are read from this config and a choice is written back to it, so the menu holds no
  // state of its own.
  const { config, setConfig } = useAutoSubmitConfig();
  return (
    <MenuSub label={t('folderTree.autoSubmitWatch')} disabled={agencies.length === 0}>
      {agencies.map((agency) => {
        // Also decides what a press writes: null if it is on, the default interval if it is off.
        // Switching off and on again therefore ends at the default, whatever interval was set
        // before.
        const isOn = autoSubmitEnabledAt(config, folder, agency);
        // Goes before `isOn` in the label: a blocked agency shows ✕ and the reason in place of its
        // box.
        const isBlocked = isAiGenerated && refusesAiWork(agency);
        const name = t(AGENCY_LABEL_KEYS[agency]);
        return (
          <MenuItem
            key={agency}
            disabled={isBlocked}
            onSelect={() => setConfig(folder, agency, isOn ? null : DEFAULT_INTERVAL_MIN)}
          >
            <span className={AGENCY_COLORS[agency].name}>
              {isBlocked ? `✕ ${name} (${t('operate:ai.blocked')})` : `${isOn ? '☑' : '☐'} ${name}`}
            </span>
          </MenuItem>
        );
      })}
    </MenuSub>
  );
}
