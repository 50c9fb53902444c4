import { type ReactElement, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ConnectionTest } from '../../../../lib/ai/providers/connection-test';
import { findPresetByUrl, modelDocsUrlFor, OPENAI_PRESET } from '../../../../lib/ai/providers/presets';
import type { ProviderSelection } from '../../../../lib/ai/providers/selection';
import { aiSettingOrDefault, type ProviderSettingKeys } from '../../../../lib/ai/providers/setting-keys';
import type { SettingsMap } from '../../../../lib/settings/settings';
import { useDraft } from '../../../common/draft';
import { SecretInput } from '../../../common/SecretInput';
import { DebouncedSettingInput, SettingField } from '../../../common/setting-controls';
import { EndpointNotes } from '../field-parts';
import { StageBadge, StageFailureDetail } from './TestConnectionRow';

interface CloudProviderFieldsProps {
  settings: SettingsMap;
  keys: ProviderSettingKeys;
  selection: ProviderSelection;
  test: ConnectionTest;
}

/** To be mounted anew for each provider, so that what was typed for one never reaches another. */
export function CloudProviderFields({
  settings,
  keys,
  selection,
  test,
}: CloudProviderFieldsProps): ReactElement {
  const { t } = useTranslation('ai');
  const suggestionsId = useId();
  const { stages } = test;
  const apiUrl = aiSettingOrDefault(settings, keys.apiUrl);
  const bind = (field: 'apiUrl' | 'model') => ({
    'aria-label': t(`provider.${field}`),
    className: 'w-full',
    value: aiSettingOrDefault(settings, keys[field]),
    onValueChange: (value: string) => selection.setField(field, value),
    onEdit: () => test.onFieldEdit(field),
  });

  // The browser offers only what contains the field's text, be it in the label, and there stands the tested model.
  const tested = stages.model && `${aiSettingOrDefault(settings, keys.model)} → `;

  // The server answers a stored key with the mask. Shown after a pause in the typing, it would cut the key in two.
  const [writtenKey, setWrittenKey] = useState<string>();
  const apiKey = useDraft(writtenKey ?? selection.apiKeyDisplay, (value) => {
    setWrittenKey(value);
    return selection.setField('apiKey', value);
  });

  return (
    <>
      <SettingField
        label={t('provider.apiUrl')}
        description={t('provider.apiUrlPlaceholder')}
        status={<StageBadge stage={stages.apiUrl} />}
      >
        <DebouncedSettingInput {...bind('apiUrl')} placeholder={OPENAI_PRESET.apiUrl} />
        <StageFailureDetail stage={stages.apiUrl} />
        <EndpointNotes settings={settings} urlKey={keys.apiUrl} />
      </SettingField>

      <SettingField label={t('provider.apiKey')} status={<StageBadge stage={stages.apiKey} />}>
        <SecretInput
          aria-label={t('provider.apiKey')}
          placeholder={(findPresetByUrl(apiUrl) ?? OPENAI_PRESET).keyPlaceholder}
          revealKey={selection.apiKeyRow}
          value={apiKey.text}
          onValueChange={(value) => {
            apiKey.edit(value);
            test.onFieldEdit('apiKey');
          }}
          onBlur={() => void apiKey.commit()}
        />
        <StageFailureDetail stage={stages.apiKey} />
      </SettingField>

      <SettingField label={t('provider.model')} status={<StageBadge stage={stages.model} />}>
        <DebouncedSettingInput
          {...bind('model')}
          placeholder={t('provider.modelRequired')}
          list={suggestionsId}
        />
        <datalist id={suggestionsId}>
          {[...new Set(test.models)].map((model) => (
            <option key={model} value={model} label={tested && tested + model} />
          ))}
        </datalist>
        <StageFailureDetail stage={stages.model} docsUrl={modelDocsUrlFor(apiUrl)} />
      </SettingField>
    </>
  );
}
