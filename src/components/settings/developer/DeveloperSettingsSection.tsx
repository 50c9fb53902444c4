/*
 * Puts together the developer settings: debug logging with its filter and viewer, the recording of
 * agency replies, the error log, and the database tools. Both switches are bound to stored
 * settings, and the debug one also decides whether the tag picker and the debug viewer are drawn;
 * the error log is shown either way. Whether the cleanup dialog is open is the one piece of local
 * state.
 */
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SETTINGS_DEFAULTS } from '../../../../common/settings-defaults';
import {
  formatRecordingMegabytes,
  useAgencyRecordingsSummary,
} from '../../../lib/settings/agency-recordings';
import {
  type SectionProps,
  SettingsCard,
  SettingsRow,
  SettingsSectionHeading,
  settingBinder,
  switchBinder,
} from '../../common/setting-controls';
import { Button } from '../../ui/button';
import { Switch } from '../../ui/choices';
import { DbCleanupDialog } from './DbCleanupDialog';
import { DebugTagPicker } from './DebugTagPicker';
import { DebugLogViewer, ErrorLogViewer } from './LogViewers';
import { SubmissionRecords } from './SubmissionRecords';

export function DeveloperSettingsSection(section: SectionProps): ReactElement {
  const { t } = useTranslation('settings');
  // The dialog is mounted only while this is true, so opening it again starts with a fresh scan
  // and an empty selection.
  const [isCleaning, setCleaning] = useState(false);
  const debug = switchBinder(section)('debugLogs');
  const recording = switchBinder(section)('recordAgencyReplies');
  // Given the state of the switch; as long as there is no summary, the row has no description.
  const recorded = useAgencyRecordingsSummary(recording.checked);

  // Stands in for the bound handler to add the filter reset. Switching off leaves the filter
  // alone, as the next switching on resets it anyway.
  const switchDebug = (on: boolean) => {
    debug.onCheckedChange(on);
    // Whoever switches it on to find a fault should not miss it through a forgotten filter.
    if (on) void section.updateSetting('debugLogTags', SETTINGS_DEFAULTS.debugLogTags);
  };

  return (
    <>
      <SettingsSectionHeading title={t('developer.debugLogs')} />
      <SettingsCard>
        <SettingsRow title={t('developer.enableDebug')}>
          <Switch label={t('developer.enableDebug')} checked={debug.checked} onCheckedChange={switchDebug} />
        </SettingsRow>
        {debug.checked && (
          <div className="px-3 py-2">
            <DebugTagPicker {...settingBinder(section)('debugLogTags')} />
          </div>
        )}
        <SettingsRow
          title={t('developer.recordAgencyReplies')}
          description={
            recorded &&
            t('developer.recordAgencyRepliesSummary', {
              count: recorded.files,
              files: recorded.files,
              mb: formatRecordingMegabytes(recorded.bytes),
            })
          }
        >
          <Switch label={t('developer.recordAgencyReplies')} {...recording} />
        </SettingsRow>
      </SettingsCard>
      {debug.checked && <DebugLogViewer {...section} />}
      <ErrorLogViewer />

      <SettingsSectionHeading title={t('developer.database')} />
      <Button className="w-full" onClick={() => setCleaning(true)}>
        {t('developer.dbCleanup')}
      </Button>
      {isCleaning && <DbCleanupDialog onClose={() => setCleaning(false)} />}
      <SubmissionRecords />
    </>
  );
}
