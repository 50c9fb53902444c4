import { baseUrl } from '../../../common/ai/endpoints';
import type { AiMessage, AiProvider } from '../core/provider';
import { answerText } from './answer-text';
import { askAgainAfterCrash } from './llamacpp-crash';
import { cannotConnect, ModelHttpError, postToModel, startBudget } from './model-request';
import { OutputLimitError, performOpenAiChat } from './openai-wire';
import { askToThinkLess } from './thoughts';

export const OPENAI_TEMPERATURE = 0.3;
export const CLOUD_KEY_LABEL = 'AI API key setting';

const OLLAMA_TIMEOUT_MS = 300_000;
const CLOUD_TIMEOUT_MS = 120_000;
const CLOUD_MAX_TOKENS = 4096;
const REQUEST_TIMEOUT_MS = { accelerator: 300_000, cpu: 900_000 };
/** As documented for the family of the default model. */
const GEMMA4_SAMPLING = { temperature: 1.0, top_p: 0.95, top_k: 64 };
const FORCED_REASONING_MIN_TOKENS = 512;

export const ollamaProvider: AiProvider = {
  name: 'ollama',
  async chat({ apiUrl, model, options }, messages, { signal } = {}) {
    const { ok, status, text, retryAfter } = await postToModel(`${baseUrl(apiUrl)}/api/chat`, {
      // Never `true`, which Ollama refuses for a model that cannot think.
      body: { model, messages: messages.map(toOllamaMessage), stream: false, think: false, options },
      budget: startBudget(OLLAMA_TIMEOUT_MS),
      signal,
      failure: (error) => cannotConnect('Ollama', apiUrl, error),
    });
    if (!ok) throw new ModelHttpError('Ollama', status, text, retryAfter);
    const answer = JSON.parse(text);
    const content: unknown = answer?.message?.content;
    const isCutOff = answer?.done_reason === 'length';
    const reply = typeof content === 'string' ? answerText(content, isCutOff) : '';
    // Some models think though they are told not to.
    if (isCutOff && !reply.trim()) throw new OutputLimitError(model, options ?? {});
    return reply;
  },
};

export const openAiProvider: AiProvider = {
  name: 'openai',
  chat(config, messages, options) {
    const bodyExtras = { max_tokens: CLOUD_MAX_TOKENS, temperature: OPENAI_TEMPERATURE };
    const wire = { timeoutMs: CLOUD_TIMEOUT_MS, keySettingLabel: CLOUD_KEY_LABEL };
    return askToThinkLess(config.apiUrl, config.model, (wish) =>
      performOpenAiChat(config, messages, { ...wire, bodyExtras: { ...bodyExtras, ...wish } }, options),
    );
  },
};

export const llamacppProvider: AiProvider = {
  name: 'llamacpp',
  chat(config, messages, options) {
    const { backend, ...overrides } = config.options ?? {};
    const thinks = options?.reasoning === 'force';
    if (thinks && typeof overrides.max_tokens === 'number') {
      overrides.max_tokens = Math.max(overrides.max_tokens, FORCED_REASONING_MIN_TOKENS);
    }
    const wire = {
      timeoutMs: requestTimeoutMs(backend?.toString()),
      // Thinking is slow, and its text would get among the lines of a caption.
      bodyExtras: { ...GEMMA4_SAMPLING, ...overrides, chat_template_kwargs: { enable_thinking: thinks } },
      keySettingLabel: 'llama.cpp runtime token',
    };
    const ask = () => performOpenAiChat(config, messages, wire, options);
    return askAgainAfterCrash(ask, config.model, options?.signal);
  },
};

function requestTimeoutMs(backend?: string): number {
  return !backend || backend === 'CPU' ? REQUEST_TIMEOUT_MS.cpu : REQUEST_TIMEOUT_MS.accelerator;
}

function toOllamaMessage({ role, text, imageBase64, additionalImages = [] }: AiMessage) {
  return { role, content: text, images: imageBase64 ? [imageBase64, ...additionalImages] : undefined };
}
