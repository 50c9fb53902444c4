import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { PINNED_OLLAMA_URL } from '../../../../../common/ai/ollama';
import { countSelectableModels } from '../../../../lib/ai/llamacpp/catalogue';
import { useLlamacppRuntime } from '../../../../lib/ai/llamacpp/runtime';
import { useOllamaModels } from '../../../../lib/ai/ollama/models';
import { usePinnedOllamaStatus } from '../../../../lib/ai/ollama/pinned';
import { useConnectionTest } from '../../../../lib/ai/providers/connection-test';
import { OLLAMA_PRESET_KEY, providerKind } from '../../../../lib/ai/providers/presets';
import { useProviderSelection } from '../../../../lib/ai/providers/selection';
import {
  type AiStep,
  isOllamaPinned,
  isPresetInForce,
  STEP_KEYS,
} from '../../../../lib/ai/providers/setting-keys';
import type { SectionProps } from '../../../common/setting-controls';
import { aiSettingBinder } from '../field-parts';
import { LlamacppModelPicker } from '../llamacpp/LlamacppModelPicker';
import { LlamacppSetupDialog } from '../llamacpp/LlamacppSetupDialog';
import { OllamaProviderFields } from '../ollama/OllamaProviderFields';
import { PinnedOllamaDownloadDialog } from '../ollama/PinnedOllamaDownloadDialog';
import { CloudProviderFields } from './CloudProviderFields';
import { ProviderSelect } from './ProviderSelect';
import { TestConnectionRow } from './TestConnectionRow';

const HINT_KEYS = { vision: 'pipeline.visionModelHint', extract: 'pipeline.textModelHint' };

/** The provider of one step. What both steps share, the presets and the local runtimes, is set in that of Vision. */
export function ProviderConfigForm({ step, section }: { step: AiStep; section: SectionProps }): ReactElement {
  const { t } = useTranslation('ai');
  const { settings } = section;
  const isVision = step === 'vision';
  const keys = STEP_KEYS[step];
  const bind = aiSettingBinder(section);
  const selection = useProviderSelection(keys, section);
  const isLocked = isPresetInForce(settings);
  const shownKey = (isVision && settings.aiLocalPreset) || selection.activeProviderKey;
  const kind = providerKind(shownKey);

  const pinned = usePinnedOllamaStatus();
  const ollamaUrl = isOllamaPinned(settings) ? PINNED_OLLAMA_URL : bind(keys.ollamaUrl).value;
  const ollamaModels = useOllamaModels(ollamaUrl, kind === 'ollama');
  const llamacpp = useLlamacppRuntime();
  const entry = bind(keys.llamacppModel);
  const offered = kind === 'llamacpp' ? countSelectableModels(llamacpp.models, isVision) : undefined;
  const test = useConnectionTest(
    step,
    ollamaModels.refetch,
    // Our own Ollama is another server than the user's: a verdict on one is none on the other.
    kind === 'ollama' && isOllamaPinned(settings) ? OLLAMA_PRESET_KEY : selection.activeProviderKey,
    offered,
  );

  // Whoever chooses llama.cpp is offered the download, as soon as it is known that something is missing.
  const [setup, setSetup] = useState<'closed' | 'due' | 'open'>('closed');
  if (setup === 'due' && kind === 'llamacpp' && llamacpp.status) {
    const lacksModel = llamacpp.models.some(({ id, installed }) => id === entry.value && !installed);
    setSetup(!llamacpp.status.runtimeInstalled || lacksModel ? 'open' : 'closed');
  }

  const choose = (providerKey: string) => {
    void selection.selectProvider(providerKey);
    setSetup(providerKind(providerKey) === 'llamacpp' ? 'due' : 'closed');
    if (providerKey === OLLAMA_PRESET_KEY) void pinned.offerSetup();
  };

  return (
    <div className="flex flex-col gap-3.5 p-3">
      <ProviderSelect
        value={shownKey}
        onSelect={choose}
        offerPresets={isVision}
        offerLlamacpp={llamacpp.status?.available !== false}
        offerPinnedOllama={pinned.available}
        locked={isLocked}
      />
      {kind === 'ollama' && (
        <OllamaProviderFields
          section={section}
          keys={keys}
          modelHint={t(HINT_KEYS[step])}
          installed={ollamaModels}
          pinned={isVision ? pinned : undefined}
        />
      )}
      {kind === 'llamacpp' && (
        <LlamacppModelPicker
          model={entry.value}
          onModelChange={entry.onValueChange}
          showRuntimeControls={isVision}
          requireVision={isVision}
          state={llamacpp}
          locked={isLocked}
        />
      )}
      {kind === 'cloud' && (
        <CloudProviderFields
          key={shownKey}
          settings={settings}
          keys={keys}
          selection={selection}
          test={test}
        />
      )}
      <TestConnectionRow test={test} showProbeCost={kind === 'cloud'} />
      <PinnedOllamaDownloadDialog
        open={pinned.showSetup}
        onClose={pinned.dismiss}
        onProvisioned={ollamaModels.refetch}
      />
      <LlamacppSetupDialog
        open={setup === 'open'}
        onClose={() => setSetup('closed')}
        entryId={entry.value}
        state={llamacpp}
      />
    </div>
  );
}
