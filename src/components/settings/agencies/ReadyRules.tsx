import { useQueryClient } from '@tanstack/react-query';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { SETTINGS_DEFAULTS } from '../../../../common/settings-defaults';
import { ALL_FOLDER_CONTENTS } from '../../../lib/client/queries';
import { settingOrDefault } from '../../../lib/settings/settings';
import { type SectionProps, SettingsCard, SettingsGroupCaption } from '../../common/setting-controls';
import { SliderRow } from './SliderRow';

const MOST_KEYWORDS = 60;
const LONGEST_VIDEO = 300;

type Rule = 'readyMinKeywords' | 'videoMinSeconds' | 'videoMaxSeconds';

/** What a file must have before it is marked as ready. */
export function ReadyRules({ settings, updateSetting }: SectionProps): ReactElement {
  const { t } = useTranslation('settings');
  const queryClient = useQueryClient();
  const numberOf = (key: Rule) => Number(settingOrDefault(settings, key)) || Number(SETTINGS_DEFAULTS[key]);
  const shortest = numberOf('videoMinSeconds');
  const longest = numberOf('videoMaxSeconds');

  const changeKeywords = async (value: string) => {
    await updateSetting('readyMinKeywords', value);
    // The server says of each file whether it is ready.
    await queryClient.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS });
  };

  return (
    <>
      <SettingsGroupCaption>{t('submission.group.ready')}</SettingsGroupCaption>
      <SettingsCard>
        <SliderRow
          text="submission.readyMinKeywords"
          value={numberOf('readyMinKeywords')}
          onValueChange={changeKeywords}
          min={1}
          max={MOST_KEYWORDS}
        />
        <SliderRow
          text="submission.videoMinLength"
          value={shortest}
          onValueChange={(value) => updateSetting('videoMinSeconds', value)}
          min={1}
          max={Math.max(1, longest - 1)}
          unit=" s"
        />
        <SliderRow
          text="submission.videoMaxLength"
          value={longest}
          onValueChange={(value) => updateSetting('videoMaxSeconds', value)}
          min={shortest + 1}
          max={LONGEST_VIDEO}
          unit=" s"
        />
      </SettingsCard>
    </>
  );
}
