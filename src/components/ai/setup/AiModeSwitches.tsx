import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { hasSeparateTextModel, isPresetInForce, isSinglePass } from '../../../lib/ai/providers/setting-keys';
import { LabeledSwitch, type SectionProps } from '../../common/setting-controls';

/** Beside the title of the AI section: how many models, and how many questions to them, a file takes. */
export function AiModeSwitches({ settings, updateSetting, showAdvanced }: SectionProps): ReactElement {
  const { t } = useTranslation('ai');
  const isSeparate = hasSeparateTextModel(settings);
  const switchOf = (key: string, on: boolean) => ({
    on,
    disabled: isPresetInForce(settings),
    onToggle: () => void updateSetting(key, String(!on)),
  });
  return (
    <div className="flex flex-none flex-col items-end gap-1">
      {(isSeparate || showAdvanced) && (
        <LabeledSwitch
          label={t('pipeline.separateTextModel')}
          {...switchOf('extractSeparateModel', isSeparate)}
        />
      )}
      {!isSeparate && (
        <LabeledSwitch
          label={t('pipeline.singlePass')}
          {...switchOf('simplePrompt', isSinglePass(settings))}
        />
      )}
    </div>
  );
}
