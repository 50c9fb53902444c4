/* What both ways of asking a model about one file share. */
import type { AiDebugLog } from '../../../common/ai/recognition';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { AiRecognitionError, abortError } from '../core/errors';
import type { AiMessage } from '../core/provider';
import type { ConfiguredStep } from '../providers/provider-config';
import type { ParsedReply } from './text/parsing';
import type { Tunables } from './tunables';

const QUOTE_LENGTH = 120;

export interface Inquiry {
  /** The file's base name. */
  name: string;
  mediaType: 'image' | 'video';
  imageBase64: string;
  context: string;
  vision: ConfiguredStep;
  tunables: Tunables;
  signal?: AbortSignal;
  /** Filled as the requests go, so that a failure shows how far they came. */
  debug: AiDebugLog;
}

export function checkStop(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortError();
}

export function note(name: string, text: string): void {
  debugLog('ai', `[recognizeImage] ${name} — ${text}`);
}

function noteFailure(name: string, text: string): void {
  debugError('ai', `[recognizeImage] ${name} — ${text}`);
}

export async function ask(
  { provider, config }: ConfiguredStep,
  messages: AiMessage[],
  signal: AbortSignal | undefined,
): Promise<string> {
  checkStop(signal);
  return provider.chat(config, messages, { signal });
}

/** The request that carries the picture. */
export async function askAboutPicture(
  inquiry: Inquiry,
  messages: AiMessage[],
  step: 'SIMPLE' | 'VISION',
): Promise<string> {
  const { name, vision, signal, debug } = inquiry;
  debug.visionPrompt = promptText(messages);
  const started = Date.now();
  const reply = await ask(vision, messages, signal).catch((error: unknown) => {
    const fallback = step === 'SIMPLE' ? 'Simple prompt step failed' : 'Vision step failed';
    throw stepFailure(inquiry, error, `${step} FAILED`, fallback);
  });
  debug.visionResponse = reply;
  note(name, `${step} done (${Date.now() - started}ms, ${reply.length} chars)`);
  return reply;
}

/** Logs a failed request and adds what was said so far. Its code and cause stay, since the batch decides by them. */
export function stepFailure(
  { name, debug, signal }: Inquiry,
  error: unknown,
  label: string,
  fallback: string,
): AiRecognitionError {
  const message = (error instanceof Error && error.message) || fallback;
  // A stop is the user's wish, and has no place in the error log.
  (signal?.aborted ? note : noteFailure)(name, `${label}: ${message}`);
  const code = error instanceof AiRecognitionError ? error.code : undefined;
  return new AiRecognitionError(message, debug, code, { cause: error });
}

/**
 * Nothing in the reply can be used. Mostly the model says there why it has declined the picture: the user is told, while
 * the log has no place for a model's words.
 */
export function emptyReply({ name, debug }: Inquiry, step: string, fault: string, reply: string): Error {
  noteFailure(name, `${step} FAILED: ${fault}`);
  const quote = reply.trim().slice(0, QUOTE_LENGTH);
  return new AiRecognitionError(quote ? `${fault}: ${quote}` : fault, debug, 'parse-failure');
}

export function promptText(messages: AiMessage[]): string {
  return messages.map(({ text }) => text).join('\n');
}

export function describeStep({ provider, config }: ConfiguredStep): string {
  return `provider=${provider.name}, model=${config.model}`;
}

export function describeReply({ title, keywords, category = 'none' }: ParsedReply): string {
  return `title=${title.length}ch, kw=${keywords.length}, cat=${category}`;
}
