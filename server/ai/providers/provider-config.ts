/* From the settings to who is asked, and how. Nobody else reads the providers' rows. */
import { firstEndpoint, parseEndpoints } from '../../../common/ai/endpoints';
import { getLockedKeys, getSetting } from '../../services/storage/settings';
import type { AiProvider, ProviderConfig } from '../core/provider';
import { setting } from '../core/settings';
import { resolveLlamacppChatUrl } from '../llamacpp/address';
import { readRuntimeState } from '../llamacpp/runtime';
import { ensureApiKey } from '../llamacpp/spawn-plan';
import { resolveOllamaUrl } from '../ollama/runtime';
import { llamacppProvider, ollamaProvider, openAiProvider } from './providers';

export interface ConfiguredStep {
  provider: AiProvider;
  config: ProviderConfig;
  /** There is a key, but it waits to be unlocked. */
  isKeyLocked?: boolean;
}

/** The vision step unless told otherwise. The extract step shares its model unless it has been given its own. */
export function getProviderAndConfig(step: 'vision' | 'extract' = 'vision'): ConfiguredStep {
  const useExtract = step === 'extract' && setting('extractSeparateModel') === 'true';
  switch (setting(useExtract ? 'extractProvider' : 'aiProvider')) {
    case 'ollama':
      return { provider: ollamaProvider, config: ollamaConfig(useExtract ? 'extractOllama' : 'ollama') };
    case 'llamacpp':
      return {
        provider: llamacppProvider,
        config: llamacppConfig(useExtract ? 'extractLlamacpp' : 'llamacpp'),
      };
    default: {
      const config = cloudConfig(useExtract);
      const isKeyLocked =
        !config.apiKey && cloudKeyRows(useExtract).some((row) => getLockedKeys().includes(row));
      return { provider: openAiProvider, config, isKeyLocked };
    }
  }
}

/** The endpoints that a batch may spread over. */
export function resolveVisionEndpoints(): string[] {
  switch (setting('aiProvider')) {
    case 'ollama':
      return parseEndpoints(resolveOllamaUrl(setting('ollamaUrl')));
    case 'llamacpp':
      return [resolveLlamacppChatUrl()];
    default:
      return parseEndpoints(setting('aiApiUrl'));
  }
}

/** An empty row is a key that was cleared, so absence counts here. Blanks that were pasted with a key are not sent. */
export function resolveCloudApiKey(useExtract: boolean): string {
  const key = cloudKeyRows(useExtract)
    .map(getSetting)
    .find((key) => key !== null);
  return key?.trim() ?? '';
}

/** The rows that may hold the key, the best first. One provider's key never goes to another. */
function cloudKeyRows(useExtract: boolean): string[] {
  const row = `${useExtract ? 'extract' : 'ai'}ApiKey`;
  const active = getSetting(`${useExtract ? 'extract' : 'ai'}ActiveProviderKey`);
  if (!active) return [row];
  const ownsFlatKey = getSetting(`${row}LegacyOwner`) === active;
  return [`${row}:${active}`, ...(ownsFlatKey ? [row] : [])];
}

function ollamaConfig(prefix: string): ProviderConfig {
  return {
    apiUrl: resolveOllamaUrl(firstEndpoint(setting(`${prefix}Url`))),
    apiKey: '',
    model: setting(`${prefix}Model`),
    options: numericOptions({
      num_ctx: `${prefix}ContextLength`,
      num_predict: `${prefix}MaxPredict`,
      temperature: `${prefix}Temperature`,
    }),
  };
}

function llamacppConfig(prefix: string): ProviderConfig {
  const { installed, asset, backend } = readRuntimeState();
  return {
    apiUrl: resolveLlamacppChatUrl(),
    apiKey: installed && asset ? ensureApiKey(asset) : '',
    model: setting(`${prefix}Model`),
    options: {
      ...numericOptions({ max_tokens: `${prefix}MaxPredict`, temperature: `${prefix}Temperature` }),
      ...(backend ? { backend } : {}),
    },
  };
}

function cloudConfig(useExtract: boolean): ProviderConfig {
  return {
    apiUrl: firstEndpoint(setting(useExtract ? 'extractApiUrl' : 'aiApiUrl')),
    apiKey: resolveCloudApiKey(useExtract),
    model: setting(useExtract ? 'extractModel' : 'aiModel').trim(),
  };
}

/** Nothing and "-1" both mean Auto: the option is left to the server. */
function numericOptions(keys: Record<string, string>): Record<string, number> {
  const options: Record<string, number> = {};
  for (const [option, key] of Object.entries(keys)) {
    const text = setting(key).trim();
    if (text !== '' && text !== '-1' && Number.isFinite(Number(text))) options[option] = Number(text);
  }
  return options;
}
