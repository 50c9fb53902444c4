import type { ConsentChoice } from '../../../common/ai/batch';
import type { ChatTurn } from '../../../common/ai/recognition';
import type { WatchEvent } from '../../../common/ai/watch';
import { callServer, ServerError, sendRequest } from '../client/api';
import { readEventStream } from '../client/event-stream';
import { parseSourceUnavailable } from '../files/sources';
import { fetchFolderData } from '../folders/folder-data';
import { unlockCredentials } from '../settings/credentials';
import { cloudKeysInUse } from './providers/cloud-keys';

interface ChatRequest {
  message: string;
  imagePath: string | null;
  /** Ends with the message itself. */
  history: ChatTurn[];
}

export async function askAi(body: ChatRequest, signal: AbortSignal): Promise<string> {
  const refusal = await unlockCredentials(cloudKeysInUse());
  if (refusal) throw new Error(refusal);
  const answer = await callServer<{ reply: string }>('/api/ai/chat', { method: 'POST', body, signal });
  if (!answer.ok || !answer.body) throw new ServerError(answer, 'Chat request failed');
  return answer.body.reply;
}

export async function sendTakeoverConsent(batchId: string, choice: ConsentChoice): Promise<void> {
  const answer = await callServer('/api/ai/ollama/consent', { method: 'POST', body: { batchId, choice } });
  // Gone: another window has answered, or the batch has stopped waiting.
  if (!answer.ok && answer.status !== 410) throw new ServerError(answer, `HTTP ${answer.status}`);
}

/** The server watches the folders for as long as this stream is open, and a few seconds longer for one that goes on. */
export async function streamWatch(
  folders: readonly string[],
  goesOn: boolean,
  signal: AbortSignal,
  onEvent: (event: WatchEvent) => void,
): Promise<void> {
  const response = await sendRequest('/api/ai/watch/start-multi', {
    method: 'POST',
    body: { folders, goesOn },
    signal,
  });
  const { ok, status, body } = response;
  if (ok && body) return readEventStream(body.getReader(), signal, onEvent);
  const refusal = { ok, status, body: await response.json().catch(() => null) };
  throw parseSourceUnavailable(refusal) ?? new Error(`Watch failed: ${status}`);
}

export async function folderExists(path: string): Promise<boolean> {
  const address = `/api/folders/exists?path=${encodeURIComponent(path)}`;
  const { ok, body } = await callServer<{ exists?: boolean }>(address);
  return ok && body?.exists === true;
}

/**
 * The folder's own keywords; empty when they cannot be read. The keywords of its place are left out: they belong to
 * the photo that was described last, and each photo has a place of its own.
 */
export async function fetchAiHintsDefaults(folder: string): Promise<string> {
  const hints = await fetchFolderData(folder).catch(() => null);
  return hints?.keywords ?? '';
}
