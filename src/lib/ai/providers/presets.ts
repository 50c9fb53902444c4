import { AI_DEFAULTS } from '../../../../common/ai/defaults';
import { baseUrl } from '../../../../common/ai/endpoints';

/*
 * A provider key names a choice of the provider list: a local server, a local preset, a cloud preset or "custom".
 * What is stored as the provider is only "ollama", "llamacpp" or "api".
 */

export const OLLAMA_PRESET_KEY = 'ollama-preset';
const LLAMACPP_PRESET_KEY = 'llamacpp-preset';
export const CUSTOM_PROVIDER_KEY = 'custom';

type ProviderKind = 'ollama' | 'llamacpp' | 'cloud';

export function providerKind(provider: string): ProviderKind {
  if (provider === 'ollama' || provider === OLLAMA_PRESET_KEY) return 'ollama';
  return provider === 'llamacpp' || provider === LLAMACPP_PRESET_KEY ? 'llamacpp' : 'cloud';
}

export function isLocalProvider(provider: string): boolean {
  return providerKind(provider) !== 'cloud';
}

interface LocalPreset {
  labelKey: string;
  settings: Record<string, string>;
}

export const LOCAL_PRESETS = {
  // No address: the pinned Ollama has its fixed one, and the user's own is needed again after leaving the preset.
  [OLLAMA_PRESET_KEY]: {
    labelKey: 'ai:provider.localOllamaPreset',
    settings: {
      extractSeparateModel: 'true',
      aiProvider: 'ollama',
      ollamaRuntimeSource: 'pinned',
      ollamaModel: AI_DEFAULTS.ollamaModel,
      extractProvider: 'ollama',
      extractOllamaModel: AI_DEFAULTS.extractOllamaModel,
    },
  },
  [LLAMACPP_PRESET_KEY]: {
    labelKey: 'ai:provider.localLlamacppPreset',
    settings: {
      extractSeparateModel: 'false',
      simplePrompt: 'true',
      aiProvider: 'llamacpp',
      llamacppModel: AI_DEFAULTS.llamacppModel,
    },
  },
} satisfies Record<string, LocalPreset>;

export function isLocalPreset(key: string): key is keyof typeof LOCAL_PRESETS {
  return Object.hasOwn(LOCAL_PRESETS, key);
}

interface CloudProviderPreset {
  label: string;
  value: string;
  /** Its OpenAI-compatible address. */
  apiUrl: string;
  defaultModel: string;
  keyPlaceholder: string;
  modelDocsUrl: string;
}

export const OPENAI_PRESET: CloudProviderPreset = {
  label: 'OpenAI',
  value: 'openai',
  apiUrl: AI_DEFAULTS.aiApiUrl,
  defaultModel: AI_DEFAULTS.aiModel,
  keyPlaceholder: 'sk-...',
  modelDocsUrl: 'https://platform.openai.com/docs/models',
};

export const PROVIDER_PRESETS: readonly CloudProviderPreset[] = [
  OPENAI_PRESET,
  {
    label: 'Google Gemini',
    value: 'gemini',
    apiUrl: 'https://generativelanguage.googleapis.com/v1beta/openai',
    defaultModel: 'gemini-3.5-flash-lite',
    keyPlaceholder: 'AQ....',
    modelDocsUrl: 'https://ai.google.dev/gemini-api/docs/models',
  },
  {
    label: 'Anthropic (Claude)',
    value: 'anthropic',
    apiUrl: 'https://api.anthropic.com/v1',
    defaultModel: 'claude-sonnet-4-6',
    keyPlaceholder: 'sk-ant-...',
    modelDocsUrl: 'https://docs.anthropic.com/en/docs/about-claude/models',
  },
  {
    label: 'OpenRouter',
    value: 'openrouter',
    apiUrl: 'https://openrouter.ai/api/v1',
    defaultModel: 'google/gemini-3.5-flash-lite',
    keyPlaceholder: 'sk-or-...',
    modelDocsUrl: 'https://openrouter.ai/models',
  },
  {
    label: 'Groq',
    value: 'groq',
    apiUrl: 'https://api.groq.com/openai/v1',
    defaultModel: 'qwen/qwen3.8-27b',
    keyPlaceholder: 'gsk_...',
    modelDocsUrl: 'https://console.groq.com/docs/models',
  },
  {
    label: 'Mistral',
    value: 'mistral',
    apiUrl: 'https://api.mistral.ai/v1',
    defaultModel: 'mistral-small-2603',
    keyPlaceholder: '...',
    modelDocsUrl: 'https://docs.mistral.ai/getting-started/models/',
  },
  {
    label: 'Together AI',
    value: 'together',
    apiUrl: 'https://api.together.xyz/v1',
    defaultModel: 'MiniMaxAI/MiniMax-M3',
    keyPlaceholder: '...',
    modelDocsUrl: 'https://docs.together.ai/docs/serverless-models',
  },
];

/** By host name, for providers without a preset. */
const EXTRA_MODEL_DOCS = new Map([['api.deepseek.com', 'https://api-docs.deepseek.com/quick_start/pricing']]);

export function findPresetByUrl(url: string): CloudProviderPreset | undefined {
  const wanted = baseUrl(url).toLowerCase();
  return PROVIDER_PRESETS.find(({ apiUrl }) => apiUrl.toLowerCase() === wanted);
}

export function deriveProviderKey(provider: string, apiUrl: string): string {
  return isLocalProvider(provider) ? provider : (findPresetByUrl(apiUrl)?.value ?? CUSTOM_PROVIDER_KEY);
}

export function modelDocsUrlFor(apiUrl: string): string | undefined {
  const host = URL.canParse(apiUrl) ? new URL(apiUrl).hostname : '';
  return findPresetByUrl(apiUrl)?.modelDocsUrl ?? EXTRA_MODEL_DOCS.get(host);
}
