import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SETTINGS_DEFAULTS, type SettingKey } from '../../../../common/settings-defaults';
import { useOllamaStatus } from '../../../lib/ai/ollama/status';
import {
  type AiStep,
  aiSettingOrDefault,
  hasSeparateTextModel,
} from '../../../lib/ai/providers/setting-keys';
import {
  DebouncedSettingInput,
  type SectionProps,
  SettingsCard,
  SettingsRow,
  SettingsSectionHeading,
} from '../../common/setting-controls';
import { Switch } from '../../ui/choices';
import { cn } from '../../ui/cn';
import { usePageAtRest } from '../../ui/page-at-rest';
import { aiSettingBinder } from './field-parts';
import { AiStatusBanner } from './ollama/AiStatusBanner';
import { PipelineStrip } from './PipelineStrip';
import { ProviderConfigForm } from './providers/ProviderConfigForm';

/** Which models describe the files, and how much they are to write. */
export function AiSettingsSection(section: SectionProps): ReactElement {
  const { t } = useTranslation('ai');
  const { settings } = section;
  const [chosen, setChosen] = useState<AiStep>('vision');
  const step = hasSeparateTextModel(settings) ? chosen : 'vision';
  const bind = aiSettingBinder(section);

  const numberRow = (key: SettingKey, text: string) => (
    <SettingsRow title={t(`settings.${text}`)} description={t(`settings.${text}Desc`)}>
      <DebouncedSettingInput
        {...bind(key)}
        aria-label={t(`settings.${text}`)}
        type="number"
        placeholder={SETTINGS_DEFAULTS[key]}
        className="w-20"
      />
    </SettingsRow>
  );
  const switchOf = (key: SettingKey, isOn: (value: string) => boolean) => ({
    checked: isOn(bind(key).value),
    onCheckedChange: (on: boolean) => void section.updateSetting(key, String(on)),
  });

  return (
    <>
      <PipelineStrip settings={settings} selected={step} onSelect={setChosen} />

      <SettingsSectionHeading title={t(step === 'vision' ? 'pipeline.visionModel' : 'pipeline.textModel')} />
      <div className={cn('rounded-lg border bg-card', step === 'extract' && 'border-dashed')}>
        <ProviderConfigForm key={step} step={step} section={section} />
      </div>

      <SettingsSectionHeading title={t('settings.keywordCountHeader')} />
      <SettingsCard>
        {numberRow('aiKeywordsMin', 'keywordsMin')}
        {numberRow('aiKeywordsMax', 'keywordsMax')}
        <SettingsRow title={t('settings.splitKeywords')} description={t('settings.splitKeywordsDesc')}>
          <Switch
            label={t('settings.splitKeywords')}
            {...switchOf('aiSplitKeywords', (value) => value !== 'false')}
          />
        </SettingsRow>
        {numberRow('aiTitleWords', 'titleWords')}
        {numberRow('aiDescriptionWords', 'descriptionWords')}
      </SettingsCard>

      {section.showAdvanced && (
        <>
          <SettingsSectionHeading title={t('pipeline.advancedSettings')} />
          <SettingsCard>
            {numberRow('aiImageSize', 'imageSize')}
            {numberRow('aiVideoSize', 'videoSize')}
            <SettingsRow title={t('settings.autoManageOllama')}>
              <Switch
                label={t('settings.autoManageOllama')}
                {...switchOf('auto_manage_ollama', (value) => value === 'true')}
              />
            </SettingsRow>
          </SettingsCard>
        </>
      )}

      <OllamaCheck usesOllama={aiSettingOrDefault(settings, 'aiProvider') === 'ollama'} />
    </>
  );
}

/** Says once, when the section opens, that Ollama does not run. A missing model shows in the form itself. */
function OllamaCheck({ usesOllama }: { usesOllama: boolean }): ReactElement | null {
  const { state, recheck } = useOllamaStatus();
  const [usedAtOpening] = useState(usesOllama);
  const [isDismissed, setDismissed] = useState(false);
  // Who looks for another provider may need no Ollama.
  const isChoosing = usePageAtRest();
  useEffect(() => {
    if (usedAtOpening) recheck();
  }, [usedAtOpening, recheck]);

  if (!usesOllama || isDismissed || isChoosing || state.phase === 'model_missing') return null;
  return <AiStatusBanner state={state} onDismiss={() => setDismissed(true)} onRetry={recheck} />;
}
