import { AI_DEFAULTS } from '../../../../common/ai/defaults';
import { SETTINGS_DEFAULTS } from '../../../../common/settings-defaults';
import type { SettingsMap } from '../../settings/settings';
import { providerKind } from './presets';

/** The server's own defaults, and those of the two rows that only the page reads. */
const AI_PROVIDER_DEFAULTS = { ...AI_DEFAULTS, aiProviderConfigs: '{}', extractProviderConfigs: '{}' };

const DEFAULTS: SettingsMap = { ...AI_PROVIDER_DEFAULTS, ...SETTINGS_DEFAULTS };

/** An empty text that somebody stored is a value. */
export function aiSettingOrDefault(settings: SettingsMap, key: string): string {
  return settings[key] ?? DEFAULTS[key] ?? '';
}

/** Vision turns a picture into a text; Extract turns that text into title, description and keywords. */
export type AiStep = 'vision' | 'extract';

/** The rows that the provider form of one step works on. */
export type ProviderSettingKeys = typeof VISION_SETTING_KEYS;

export const VISION_SETTING_KEYS = {
  provider: 'aiProvider',
  apiUrl: 'aiApiUrl',
  /** The one key of earlier releases, and the prefix of the row that each provider has now. */
  apiKey: 'aiApiKey',
  activeProviderKey: 'aiActiveProviderKey',
  apiKeyLegacyOwner: 'aiApiKeyLegacyOwner',
  /** Address and model as last used with each cloud provider. */
  providerConfigs: 'aiProviderConfigs',
  model: 'aiModel',
  ollamaUrl: 'ollamaUrl',
  ollamaModel: 'ollamaModel',
  ollamaContextLength: 'ollamaContextLength',
  ollamaMaxPredict: 'ollamaMaxPredict',
  ollamaTemperature: 'ollamaTemperature',
  llamacppModel: 'llamacppModel',
};

const EXTRACT_SETTING_KEYS: ProviderSettingKeys = {
  provider: 'extractProvider',
  apiUrl: 'extractApiUrl',
  apiKey: 'extractApiKey',
  activeProviderKey: 'extractActiveProviderKey',
  apiKeyLegacyOwner: 'extractApiKeyLegacyOwner',
  providerConfigs: 'extractProviderConfigs',
  model: 'extractModel',
  ollamaUrl: 'extractOllamaUrl',
  ollamaModel: 'extractOllamaModel',
  ollamaContextLength: 'extractOllamaContextLength',
  ollamaMaxPredict: 'extractOllamaMaxPredict',
  ollamaTemperature: 'extractOllamaTemperature',
  llamacppModel: 'extractLlamacppModel',
};

export const STEP_KEYS: Record<AiStep, ProviderSettingKeys> = {
  vision: VISION_SETTING_KEYS,
  extract: EXTRACT_SETTING_KEYS,
};

export function modelSettingKey(provider: string, step: AiStep): string {
  const { ollamaModel, llamacppModel, model } = STEP_KEYS[step];
  return { ollama: ollamaModel, llamacpp: llamacppModel, cloud: model }[providerKind(provider)];
}

export function hasSeparateTextModel(settings: SettingsMap): boolean {
  return aiSettingOrDefault(settings, 'extractSeparateModel') === 'true';
}

export function isSinglePass(settings: SettingsMap): boolean {
  return !hasSeparateTextModel(settings) && aiSettingOrDefault(settings, 'simplePrompt') !== 'false';
}

/** A local preset locks what it has set. */
export function isPresetInForce(settings: SettingsMap): boolean {
  return aiSettingOrDefault(settings, 'aiLocalPreset') !== '';
}

export function isOllamaPinned(settings: SettingsMap): boolean {
  return settings.ollamaRuntimeSource === 'pinned';
}
