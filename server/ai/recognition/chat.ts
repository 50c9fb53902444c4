import { extname } from 'node:path';
import type { ChatTurn } from '../../../common/ai/recognition';
import type { AiMessage } from '../core/provider';
import { numberSetting } from '../core/settings';
import { ensureLlamacppReady } from '../llamacpp/readiness';
import { getProviderAndConfig } from '../providers/provider-config';
import { startOllamaIfPinned } from '../providers/vision-ollama';
import { prepareImageForAi, prepareVideoForAi } from './media';

const VIDEO_EXTS = new Set(['.mp4', '.mov', '.avi', '.mkv', '.webm', '.wmv']);
const SYSTEM_PROMPT =
  'You are a helpful assistant that can discuss images and videos. For videos, you will see keyframes extracted from the video. Answer questions clearly and concisely.';

/** One turn with the vision model. The page keeps the conversation; `history` ends with the new message. */
export async function chatWithAi(
  message: string,
  imagePath?: string | null,
  history: readonly ChatTurn[] = [],
): Promise<string> {
  const step = getProviderAndConfig();
  await ensureLlamacppReady(step.provider.name);
  await startOllamaIfPinned(step);
  const turns = alternating([
    ...history.slice(0, -1).map(({ role, content }) => ({ role, text: content })),
    { role: 'user', text: message, ...(imagePath ? await attachmentOf(imagePath) : {}) },
  ]);
  return step.provider.chat(step.config, [{ role: 'system', text: SYSTEM_PROMPT }, ...turns]);
}

/**
 * Some models take only a question and an answer in turn, from a question on. But the page sends the last turns alone,
 * and a question that failed has no answer.
 */
function alternating(messages: readonly AiMessage[]): AiMessage[] {
  const turns: AiMessage[] = [];
  for (const message of messages.slice(messages.findIndex(({ role }) => role === 'user'))) {
    const before = turns.at(-1)?.role === message.role ? turns.pop() : undefined;
    turns.push(before ? { ...message, text: `${before.text}\n\n${message.text}` } : message);
  }
  return turns;
}

/** Nothing for a video that yields no picture: the question still goes out. */
async function attachmentOf(path: string): Promise<Partial<AiMessage>> {
  const [imageBase64, ...more] = VIDEO_EXTS.has(extname(path).toLowerCase())
    ? await prepareVideoForAi(path, numberSetting('aiVideoSize', 2048))
    : [await prepareImageForAi(path, numberSetting('aiImageSize', 768))];
  if (!imageBase64) return {};
  return { imageBase64, imageMimeType: 'image/jpeg', additionalImages: more.length > 0 ? more : undefined };
}
