import { RefreshCw } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { AI_DEFAULTS } from '../../../../../common/ai/defaults';
import { PINNED_OLLAMA_URL } from '../../../../../common/ai/ollama';
import type { OllamaModels } from '../../../../lib/ai/ollama/models';
import { deletePinnedOllama, type PinnedOllamaStatusState } from '../../../../lib/ai/ollama/pinned';
import {
  isOllamaPinned,
  isPresetInForce,
  type ProviderSettingKeys,
} from '../../../../lib/ai/providers/setting-keys';
import { DebouncedSettingInput, type SectionProps, SettingField } from '../../../common/setting-controls';
import { Button, IconButton } from '../../../ui/button';
import { Input } from '../../../ui/field';
import { Select } from '../../../ui/select';
import { Spinner } from '../../../ui/spinner';
import { aiSettingBinder, EndpointNotes, Note } from '../field-parts';

interface OllamaProviderFieldsProps {
  section: SectionProps;
  keys: ProviderSettingKeys;
  modelHint: string;
  installed: OllamaModels;
  /** Given to the form that chooses between the user's Ollama and our own. */
  pinned?: PinnedOllamaStatusState;
}

const TUNING = [
  { key: 'ollamaContextLength', text: 'provider.contextLength', step: 1 },
  { key: 'ollamaMaxPredict', text: 'provider.maxPredict', step: 1 },
  { key: 'ollamaTemperature', text: 'provider.temperature', step: 0.1 },
] as const;

export function OllamaProviderFields({
  section,
  keys,
  modelHint,
  installed,
  pinned,
}: OllamaProviderFieldsProps): ReactElement {
  const { t } = useTranslation('ai');
  const bind = aiSettingBinder(section);
  const isLocked = isPresetInForce(section.settings);

  const model = bind(keys.ollamaModel);
  const options = installed.models.map((name) => ({ value: name, label: name }));
  if (model.value && !installed.models.includes(model.value)) {
    const lack = installed.error ? '' : ` — ${t('provider.modelNotDownloaded')}`;
    options.unshift({ value: model.value, label: model.value + lack });
  }

  return (
    <>
      {pinned && (pinned.available || isOllamaPinned(section.settings)) && (
        <RuntimeChoice section={section} pinned={pinned} />
      )}

      <SettingField label={t('provider.ollamaUrl')}>
        {isOllamaPinned(section.settings) ? (
          <>
            <Input aria-label={t('provider.ollamaUrl')} value={PINNED_OLLAMA_URL} readOnly disabled />
            <Note>{t('pinned.urlLockedHint')}</Note>
          </>
        ) : (
          <>
            <DebouncedSettingInput
              {...bind(keys.ollamaUrl)}
              aria-label={t('provider.ollamaUrl')}
              placeholder={AI_DEFAULTS.ollamaUrl}
              className="w-full"
            />
            <EndpointNotes settings={section.settings} urlKey={keys.ollamaUrl} />
          </>
        )}
      </SettingField>

      <SettingField
        label={t('provider.ollamaModel')}
        status={<span className="text-xs text-destructive">{modelHint}</span>}
        description={t('provider.selectModel')}
      >
        <div className="flex items-center gap-1">
          <Select
            label={t('provider.ollamaModel')}
            className="min-w-0 flex-1"
            value={(!installed.isLoading && model.value) || undefined}
            onValueChange={model.onValueChange}
            options={options}
            placeholder={
              installed.isLoading ? t('provider.loadingModels') : options.length ? '' : t('provider.noModels')
            }
            disabled={isLocked || installed.isLoading || options.length === 0}
          />
          <IconButton
            label={t('provider.refreshModels')}
            disabled={installed.isLoading}
            onClick={installed.refetch}
          >
            {installed.isLoading ? <Spinner /> : <RefreshCw />}
          </IconButton>
        </div>
      </SettingField>

      {section.showAdvanced &&
        TUNING.map(({ key, text, ...input }) => (
          <SettingField key={key} label={t(text)} description={t(`${text}Desc`)}>
            <DebouncedSettingInput
              {...bind(keys[key])}
              {...input}
              aria-label={t(text)}
              placeholder={AI_DEFAULTS[key]}
              type="number"
              className="w-28 self-start"
              disabled={isLocked}
            />
          </SettingField>
        ))}
    </>
  );
}

function RuntimeChoice({
  section,
  pinned,
}: {
  section: SectionProps;
  pinned: PinnedOllamaStatusState;
}): ReactElement {
  const { t } = useTranslation('ai');
  const isPinned = isOllamaPinned(section.settings);
  const choose = (source: string) => {
    void section.updateSetting('ollamaRuntimeSource', source);
    if (source === 'pinned') void pinned.offerSetup();
  };

  return (
    <SettingField label={t('pinned.runtimeLabel')} description={t('pinned.runtimeDesc')}>
      <div className="flex flex-wrap items-center gap-1.5">
        <Select
          label={t('pinned.runtimeLabel')}
          className="min-w-48 flex-1"
          value={isPinned ? 'pinned' : 'system'}
          onValueChange={choose}
          disabled={isPresetInForce(section.settings)}
          options={[
            { value: 'system', label: t('pinned.runtimeSystem') },
            { value: 'pinned', label: t('pinned.runtimePinned') },
          ]}
        />
        {isPinned && (
          <>
            <Button onClick={pinned.openReinstall}>{t('pinned.reinstall')}</Button>
            <Button onClick={() => deletePinnedOllama().then(() => choose('system'))}>
              {t('pinned.delete')}
            </Button>
          </>
        )}
      </div>
    </SettingField>
  );
}
