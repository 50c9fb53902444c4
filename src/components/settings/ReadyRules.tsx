import { useQueryClient } from '@tanstack/react-query';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { ALL_FOLDER_CONTENTS } from '../../lib/client/queries';
import { settingOrDefault } from '../../lib/settings/settings';
import { Slider } from '../ui/choices';
import { useDraft } from './draft';
import { type SectionProps, SettingsCard, SettingsRow, SettingsSectionHeading } from './setting-controls';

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
      <SettingsSectionHeading title={t('submission.group.ready')} />
      <SettingsCard>
        <SliderRow
          title={t('submission.readyMinKeywords')}
          description={t('submission.readyMinKeywords.desc')}
          value={numberOf('readyMinKeywords')}
          onValueChange={changeKeywords}
          min={1}
          max={MOST_KEYWORDS}
        />
        <SliderRow
          title={t('submission.videoMinLength')}
          description={t('submission.videoMinLength.desc')}
          value={shortest}
          onValueChange={(value) => updateSetting('videoMinSeconds', value)}
          min={1}
          max={Math.max(1, longest - 1)}
          unit=" s"
        />
        <SliderRow
          title={t('submission.videoMaxLength')}
          description={t('submission.videoMaxLength.desc')}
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

interface SliderRowProps {
  title: string;
  description: string;
  value: number;
  /** Once the slider is let go: each change makes the screen count its files again. */
  onValueChange: (value: string) => unknown;
  min: number;
  max: number;
  unit?: string;
}

function SliderRow(props: SliderRowProps): ReactElement {
  const { title, description, value, onValueChange, min, max, unit = '' } = props;
  const draft = useDraft(String(value), onValueChange, { pace: 'leave' });
  return (
    <SettingsRow title={title} description={description}>
      <Slider
        label={title}
        className="w-48"
        value={Number(draft.text)}
        onValueChange={(next) => draft.edit(String(next))}
        onValueCommit={() => void draft.commit()}
        min={min}
        max={max}
      />
      <span className="w-11 text-end tabular-nums">{draft.text + unit}</span>
    </SettingsRow>
  );
}
