import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import {
  CUSTOM_PROVIDER_KEY,
  LOCAL_PRESETS,
  OLLAMA_PRESET_KEY,
  PROVIDER_PRESETS,
  providerKind,
} from '../../../../lib/ai/providers/presets';
import { SettingField } from '../../../common/setting-controls';
import { Select } from '../../../ui/select';
import { Note } from '../field-parts';

interface ProviderSelectProps {
  value: string;
  onSelect: (providerKey: string) => void;
  offerPresets: boolean;
  /** Whether llama.cpp runs on the computer of the server. */
  offerLlamacpp: boolean;
  /** Whether there is an Ollama of our own for that computer, on which the preset builds. */
  offerPinnedOllama: boolean;
  /** A preset is in force. The list that offers the presets stays open, as the way out. */
  locked: boolean;
}

export function ProviderSelect(props: ProviderSelectProps): ReactElement {
  const { value, onSelect, offerPresets, offerLlamacpp, offerPinnedOllama, locked } = props;
  const { t } = useTranslation('ai');
  const presets = offerPresets ? Object.entries(LOCAL_PRESETS) : [];
  const isOffered = (key: string) => offerLlamacpp || providerKind(key) !== 'llamacpp';
  const localOptions = [
    // One in force stays, or the field would be empty.
    ...presets
      .filter(([key]) => key === value || (key === OLLAMA_PRESET_KEY ? offerPinnedOllama : isOffered(key)))
      .map(([key, { labelKey }]) => ({ value: key, label: t(labelKey) })),
    { value: 'ollama', label: t('provider.localOllama') },
    { value: 'llamacpp', label: t('provider.localLlamacpp') },
  ];
  return (
    <SettingField label={t('provider.provider')}>
      <Select
        label={t('provider.provider')}
        value={value}
        onValueChange={onSelect}
        disabled={locked && !offerPresets}
        options={[
          ...localOptions.map((option) =>
            isOffered(option.value)
              ? option
              : { ...option, label: t('provider.localLlamacppUnavailable'), disabled: true },
          ),
          ...PROVIDER_PRESETS.map(({ value, label }) => ({
            value,
            label: t('provider.cloudNamed', { name: label }),
          })),
          { value: CUSTOM_PROVIDER_KEY, label: t('provider.customOpenAiCompatible') },
        ]}
      />
      {!isOffered(value) && <Note tone="warning">{t('llamacpp.unavailable')}</Note>}
      {locked && isOffered(value) && <Note>{t('provider.presetLockedNote')}</Note>}
    </SettingField>
  );
}
