import type { FolderData } from '../../../common/library/records';
import { callServer, fetchJson, ServerError } from '../client/api';
import { parseSourceUnavailable } from '../files/sources';

/** The hints that a folder keeps for the AI and for new files. */

/** Throws when the hints cannot be read: an empty record in their place would be saved over them. */
export async function fetchFolderData(folder: string, signal?: AbortSignal): Promise<FolderData> {
  const answer = await callServer<FolderData>(urlOf(folder), { signal });
  if (answer.ok && answer.body) return answer.body;
  throw parseSourceUnavailable(answer, folder) ?? new ServerError(answer, 'Failed to read folder data');
}

/** Takes the whole record, since what is missing is emptied. Answers what is stored now. */
export function saveFolderData(folder: string, data: FolderData): Promise<FolderData> {
  return fetchJson('/api/folder-data', { method: 'PUT', body: { ...data, path: folder } });
}

/** For a page that goes away: nobody hears the answer. */
export function sendFolderDataAndLeave(folder: string, data: FolderData): void {
  const body = { ...data, path: folder };
  callServer('/api/folder-data', { method: 'PUT', body, keepalive: true }).catch(() => {});
}

export type HintAction =
  | 'copy-from-parent'
  | 'sync-categories'
  | 'clear-gps'
  | 'set-gps-enabled'
  | 'set-gps-zoom'
  | 'set-shoot-date'
  | 'detect-location'
  | 'resolve-coords';

export function runHintAction<Body>(folder: string, action: HintAction, body: object = {}): Promise<Body> {
  return fetchJson(`/api/folder-data/${action}`, { method: 'POST', body: { ...body, path: folder } });
}

function urlOf(folder: string): string {
  return `/api/folder-data?path=${encodeURIComponent(folder)}`;
}
