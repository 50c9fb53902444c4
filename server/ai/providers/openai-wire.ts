/* A chat completion at any endpoint that speaks OpenAI's API. */
import { baseUrl } from '../../../common/ai/endpoints';
import { isRecord, textOf } from '../../../common/json';
import { errorText } from '../../lib/error-text';
import { AiRecognitionError } from '../core/errors';
import type { AiMessage, ChatOptions, ProviderConfig } from '../core/provider';
import { answerText } from './answer-text';
import {
  BODY_PREFIX_LEN,
  cannotConnect,
  isNetworkFailure,
  ModelHttpError,
  postToModel,
  startBudget,
  unusableKey,
  withoutKey,
} from './model-request';
import { applyCorrections, type BodyExtras, refusedParam, rememberCorrections } from './openai-corrections';

/** How endpoints refuse a parameter. */
const PARAM_REFUSED = [400, 422];

interface ChatWireOptions {
  /** For all attempts together. */
  timeoutMs: number;
  bodyExtras: BodyExtras;
  /** What a failure calls the key. */
  keySettingLabel: string;
  /** False where it only matters that the request was accepted. */
  requireContent?: boolean;
}

export async function performOpenAiChat(
  config: ProviderConfig,
  messages: readonly AiMessage[],
  wire: ChatWireOptions,
  options: ChatOptions = {},
): Promise<string> {
  const { apiUrl, apiKey, model } = config;
  const keyFault = unusableKey(apiKey, wire.keySettingLabel);
  if (keyFault) throw keyFault;

  const budget = startBudget(wire.timeoutMs);
  const request = { model, messages: toOpenAiMessages(messages) };
  const refused: string[] = [];
  for (;;) {
    const sent = applyCorrections(wire.bodyExtras, apiUrl, model, refused);
    const { ok, status, text, retryAfter } = await postToModel(`${baseUrl(apiUrl)}/chat/completions`, {
      body: { ...request, ...sent },
      apiKey,
      budget,
      signal: options.signal,
      failure: (error) => sendFailure(apiUrl, error),
    });
    if (ok) {
      // Only now: a guess that did not help must not spoil the later calls.
      rememberCorrections(apiUrl, model, refused);
      return readCompletion(text, config, wire, sent);
    }
    const param = PARAM_REFUSED.includes(status) ? refusedParam(text, sent) : undefined;
    if (!param) throw new ModelHttpError('OpenAI', status, text, retryAfter);
    refused.push(param);
  }
}

interface Choice {
  message?: {
    content?: unknown;
    /** Why the model declines, in place of an answer. It says nothing of the picture. */
    refusal?: unknown;
  };
  finish_reason?: unknown;
}

function readCompletion(
  rawBody: string,
  { apiUrl, apiKey, model }: ProviderConfig,
  { requireContent = true }: ChatWireOptions,
  sent: BodyExtras,
): string {
  const unusable = (what: string) =>
    new AiRecognitionError(
      `AI endpoint at ${apiUrl} returned ${what}: ${withoutKey(rawBody, apiKey).slice(0, BODY_PREFIX_LEN)}`,
      undefined,
      'parse-failure',
    );
  let body: unknown;
  try {
    body = JSON.parse(rawBody);
  } catch {
    throw unusable('a non-JSON body');
  }
  const choices = isRecord(body) && Array.isArray(body.choices) ? body.choices : undefined;
  const fault = faultIn(body) ?? faultIn(choices?.[0]);
  if (fault)
    throw new ModelHttpError('OpenAI', fault.code, withoutKey(JSON.stringify({ error: fault }), apiKey));
  if (!choices) throw unusable('no usable choices');

  const choice = choices[0] as Choice | undefined;
  const isCutOff = choice?.finish_reason === 'length';
  const said = saidIn(choice?.message?.content);
  const content = said === undefined ? undefined : answerText(said, isCutOff);
  if (!requireContent) return content ?? '';
  if (!content?.trim() && isCutOff) throw new OutputLimitError(model, sent);
  const refusal = textOf(choice?.message?.refusal);
  const end = textOf(choice?.finish_reason);
  if (content === undefined || (!content.trim() && (refusal || /filter/i.test(end)))) {
    const reason = (refusal || end).slice(0, BODY_PREFIX_LEN);
    throw unusable(reason ? `no usable choices (${reason})` : 'no usable choices');
  }
  return content;
}

/** OpenRouter answers 200 when a model fails behind it, and half a sentence may stand beside the error. */
function faultIn(part: unknown): { code: number } | undefined {
  const error = isRecord(part) ? part.error : undefined;
  if (!isRecord(error) || typeof error.code !== 'number' || error.code < 400) return undefined;
  return { ...error, code: error.code };
}

/** Mistral's models that think answer in parts, of which only some are the answer. */
function saidIn(content: unknown): string | undefined {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : undefined;
  return content.map((part) => (isRecord(part) && part.type === 'text' ? part.text : '')).join('');
}

/** Names neither address nor body: words in those could be taken for the sign of an endpoint that is down. */
export class OutputLimitError extends AiRecognitionError {
  constructor(
    model: string,
    readonly sent: BodyExtras,
  ) {
    const cap = sent.max_completion_tokens ?? sent.max_tokens ?? sent.num_predict;
    const size = typeof cap === 'number' ? ` (${cap} tokens)` : '';
    super(
      `${model} used its whole output allowance${size} before writing any answer. Choose a model that answers more directly.`,
      undefined,
      'output-limit',
    );
  }
}

function sendFailure(apiUrl: string, error: unknown): Error {
  if (isNetworkFailure(error)) return cannotConnect('AI API', apiUrl, error);
  const message = `AI request could not be sent to ${apiUrl}: ${errorText(error)}`;
  return new AiRecognitionError(message, undefined, 'provider-rejected');
}

function toOpenAiMessages(messages: readonly AiMessage[]) {
  return messages.map(({ role, text, imageBase64, imageMimeType, additionalImages = [] }) => {
    if (!imageBase64) return { role, content: text };
    const content = [
      ...(text ? [{ type: 'text', text }] : []),
      imagePart(imageBase64, imageMimeType),
      ...additionalImages.map((image) => imagePart(image)),
    ];
    return { role, content };
  });
}

function imagePart(base64: string, mimeType = 'image/jpeg') {
  return { type: 'image_url', image_url: { url: `data:${mimeType};base64,${base64}` } };
}
