import { callServer } from '../../../lib/client/api';
import { type FolderError, toFolderErrorCode } from '../../../lib/folders/folders';
import { flushPendingSettingWrites } from '../../shell/close-requests';

export type CreateFolderOutcome =
  { ok: true; path: string; name: string } | { ok: false; error: FolderError };

/** The server leaves out what no system takes in a name, so the folder may be called a little differently. */
export async function createFolder(parent: string, name: string): Promise<CreateFolderOutcome> {
  const { path, name: newName, error } = await post('create', { parent, name });
  return error ? { ok: false, error } : { ok: true, path: path ?? '', name: newName ?? name };
}

export type RenameFolderOutcome =
  { path: string; error?: undefined } | { path?: undefined; error: FolderError };

export async function renameFolder(source: string, name: string): Promise<RenameFolderOutcome> {
  // What was typed for its files is stored under their old paths.
  await flushPendingSettingWrites();
  const { path, error } = await post('rename', { source, name });
  return error ? { error } : { path: path ?? '' };
}

interface FolderAnswer {
  path?: string;
  name?: string;
  error?: FolderError;
}

async function post(action: 'create' | 'rename', body: object): Promise<FolderAnswer> {
  try {
    const answer = await callServer<FolderAnswer>(`/api/folders/${action}`, { method: 'POST', body });
    if (answer.ok && !answer.body?.error) return answer.body ?? {};
    return { error: toFolderErrorCode(answer.body?.error, `folders.${action}Failed`) };
  } catch (error) {
    return { error: { code: 'generic.networkError', message: (error as Error).message || 'Unknown error' } };
  }
}
