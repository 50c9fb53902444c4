import { SETTINGS_DEFAULTS } from '../settings-defaults';

const OPENAI_URL = 'https://api.openai.com/v1';
const OLLAMA_URL = 'http://localhost:11434';

/** What holds for an AI setting that has no row. The keys that begin with "extract" are the second step's. */
export const AI_DEFAULTS = {
  aiProvider: 'ollama',
  aiApiUrl: OPENAI_URL,
  aiApiKey: '',
  aiModel: 'gpt-6-luna',
  ollamaUrl: OLLAMA_URL,
  ollamaModel: 'qwen3-vl:2b-instruct',
  ollamaRuntimeSource: 'system',
  // A clip's sheet alone takes 1,536 tokens. What does not fit is left out without an error.
  ollamaContextLength: '4096',
  ollamaMaxPredict: '512',
  ollamaTemperature: '0.5',
  llamacppModel: 'qat-q4kxl',
  llamacppMaxPredict: '512',
  llamacppTemperature: '1.0',
  llamacppSleepIdleSeconds: '300',

  extractProvider: 'ollama',
  extractApiUrl: OPENAI_URL,
  extractApiKey: '',
  extractModel: 'gpt-6-luna',
  extractOllamaUrl: OLLAMA_URL,
  extractOllamaModel: 'qwen2.5:1.5b',
  extractOllamaContextLength: '4096',
  extractOllamaMaxPredict: '512',
  extractOllamaTemperature: '0.5',
  extractLlamacppModel: 'qat-q4kxl',
  extractLlamacppMaxPredict: '512',
  extractLlamacppTemperature: '1.0',

  aiExtractRetries: '5',
  aiFillRetries: '3',
  simplePrompt: SETTINGS_DEFAULTS.simplePrompt,
  extractSeparateModel: SETTINGS_DEFAULTS.extractSeparateModel,
  aiImageSize: SETTINGS_DEFAULTS.aiImageSize,
  aiVideoSize: SETTINGS_DEFAULTS.aiVideoSize,
  aiKeywordsMin: SETTINGS_DEFAULTS.aiKeywordsMin,
  aiKeywordsMax: SETTINGS_DEFAULTS.aiKeywordsMax,
  aiSplitKeywords: SETTINGS_DEFAULTS.aiSplitKeywords,
} as const;
