import { isRecord } from '../../../common/json';
import { callServer, ServerError } from '../client/api';
import { flushPendingSettingWrites } from '../client/pending-writes';
import { asFileWork } from '../files/file-work';

/** A dotted code for the errors table, or the English sentence of an older route. */
export interface FolderError {
  code: string;
  message?: string;
}

function toFolderErrorCode(error: unknown, defaultCode = 'folders.moveFailed'): FolderError {
  if (typeof error === 'string') return { code: error };
  if (!isRecord(error) || typeof error.code !== 'string') return { code: defaultCode };
  const { code, message } = error;
  return typeof message === 'string' ? { code, message } : { code };
}

interface Refusable {
  error?: unknown;
}

interface MovedFolder {
  path: string;
  /** It has moved, but kept its content type. */
  typeFailed?: boolean;
  /** Some of it is still at its old place, too. */
  isSourceLeft?: boolean;
}

type MoveFolderAnswer =
  | (MovedFolder & { error?: undefined })
  | ({ [Field in keyof MovedFolder]?: undefined } & { error: FolderError });

/**
 * With `takeType` the folder gets the content type of where it goes. A refusal is an answer, to be worded by the
 * caller; only an unreachable server rejects.
 */
export async function moveFolder(
  source: string,
  destination: string,
  takeType = false,
): Promise<MoveFolderAnswer> {
  const { ok, body } = await asFileWork(
    post<Refusable & Partial<MovedFolder>>('/api/folders/move', {
      source,
      destination,
      ...(takeType && { takeType }),
    }),
  );
  if (!ok || body?.error) return { error: toFolderErrorCode(body?.error) };
  return { path: '', ...body, error: undefined };
}

type CreateFolderOutcome = { ok: true; path: string; name: string } | { ok: false; error: FolderError };

/** The server leaves out what no system takes in a name, so the folder may be called a little differently. */
export async function createFolder(parent: string, name: string): Promise<CreateFolderOutcome> {
  const { path, name: newName, error } = await nameFolder('create', { parent, name });
  return error ? { ok: false, error } : { ok: true, path: path ?? '', name: newName ?? name };
}

type RenameFolderOutcome = { path: string; error?: undefined } | { path?: undefined; error: FolderError };

export async function renameFolder(source: string, name: string): Promise<RenameFolderOutcome> {
  // What was typed for its files is stored under their old paths.
  await flushPendingSettingWrites();
  const { path, error } = await nameFolder('rename', { source, name });
  return error ? { error } : { path: path ?? '' };
}

interface NamedFolder {
  path?: string;
  name?: string;
  error?: FolderError;
}

async function nameFolder(action: 'create' | 'rename', body: object): Promise<NamedFolder> {
  try {
    const answer = await post<NamedFolder>(`/api/folders/${action}`, body);
    if (answer.ok && !answer.body?.error) return answer.body ?? {};
    return { error: toFolderErrorCode(answer.body?.error, `folders.${action}Failed`) };
  } catch (error) {
    return { error: { code: 'generic.networkError', message: (error as Error).message || 'Unknown error' } };
  }
}

/** For progress totals: a folder that cannot be counted counts 0. */
export async function countFolderFiles(path: string): Promise<number> {
  const { ok, body } = await post<{ count?: number }>('/api/folders/count', { path });
  return (ok && body?.count) || 0;
}

/** For telling "empty" from "could not be counted", which is null. */
export async function tryCountFolderFiles(path: string): Promise<number | null> {
  try {
    const { ok, body } = await post<{ count?: unknown }>('/api/folders/count', { path });
    return ok && typeof body?.count === 'number' ? body.count : null;
  } catch {
    return null;
  }
}

/** Null when the folder is gone, else the server's error for `describeServerError`. */
export async function deleteFolder(path: string): Promise<unknown> {
  const answer = await post<Refusable>('/api/folders/delete', { path });
  if (answer.ok) return null;
  if (answer.body?.error === undefined) throw new ServerError(answer, serverErrorText(answer.status));
  return answer.body.error;
}

function post<Body>(path: string, body: unknown) {
  return callServer<Body>(path, { method: 'POST', body });
}

function serverErrorText(status: number): string {
  return `Server error (${status})`;
}
