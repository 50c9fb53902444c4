import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { CUSTOM_PROVIDER_KEY, LOCAL_PRESETS, PROVIDER_PRESETS } from '../../../../lib/ai/providers/presets';
import { SettingField } from '../../../common/setting-controls';
import { Select } from '../../../ui/select';
import { Note } from '../field-parts';

interface ProviderSelectProps {
  value: string;
  onSelect: (providerKey: string) => void;
  offerPresets: boolean;
  /** A preset is in force. The list that offers the presets stays open, as the way out. */
  locked: boolean;
}

export function ProviderSelect({ value, onSelect, offerPresets, locked }: ProviderSelectProps): ReactElement {
  const { t } = useTranslation('ai');
  const presets = offerPresets ? Object.entries(LOCAL_PRESETS) : [];
  return (
    <SettingField label={t('provider.provider')}>
      <Select
        label={t('provider.provider')}
        value={value}
        onValueChange={onSelect}
        disabled={locked && !offerPresets}
        options={[
          ...presets.map(([value, { labelKey }]) => ({ value, label: t(labelKey) })),
          { value: 'ollama', label: t('provider.localOllama') },
          { value: 'llamacpp', label: t('provider.localLlamacpp') },
          ...PROVIDER_PRESETS.map(({ value, label }) => ({
            value,
            label: t('provider.cloudNamed', { name: label }),
          })),
          { value: CUSTOM_PROVIDER_KEY, label: t('provider.customOpenAiCompatible') },
        ]}
      />
      {locked && <Note>{t('provider.presetLockedNote')}</Note>}
    </SettingField>
  );
}
