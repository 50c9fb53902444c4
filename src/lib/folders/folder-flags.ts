import type { ContentTypeGroup, FolderFlags, RetypeVerdict } from '../../../common/library/records';
import { folderKey } from '../../../common/paths';
import { callServer, fetchJson } from '../client/api';
import { readStoredRecord, writeStored } from '../shell/page-storage';
import type { Translate } from '../text/i18n';
import { fetchFolderData } from './folder-data';
import { type FolderTypeSlug, getWorkspaceGroup } from './folder-types';

/** Folder path, as the server spells it, to its content type. */
export type FolderFlagsMap = Record<string, FolderFlags>;

const CACHE_KEY = 'microstock:folder-flags-cache';

/** Lets the tree show its colours before the server has answered. */
export function readFolderFlagsCache(): FolderFlagsMap {
  return (readStoredRecord(CACHE_KEY) ?? {}) as FolderFlagsMap;
}

export function writeFolderFlagsCache(map: FolderFlagsMap): void {
  writeStored(CACHE_KEY, JSON.stringify(map));
}

/** The flags of the folders and of what lies directly in them; a refusal has none. */
export async function fetchFolderFlagsBatch(paths: readonly string[]): Promise<FolderFlagsMap> {
  const { ok, body } = await callServer<FolderFlagsMap>('/api/folder-flags/batch', {
    method: 'POST',
    body: { paths },
  });
  return (ok && body) || {};
}

/** What to warn of before a folder is deleted; null when nothing is saved for it, or nobody can tell. */
export async function deleteFolderWarning(
  path: string,
  t: Translate,
  knownFlags?: FolderFlags,
): Promise<string | null> {
  const carriesSettings = (await hasFolderData(path)) || (await hasContentType(path, knownFlags));
  return carriesSettings ? t('common:dialog.deleteCarriesSettings') : null;
}

async function hasFolderData(path: string): Promise<boolean> {
  try {
    const values: unknown[] = Object.values(await fetchFolderData(path));
    return values.some((value) => typeof value === 'string' && value.trim() !== '');
  } catch {
    return false;
  }
}

async function hasContentType(path: string, knownFlags?: FolderFlags): Promise<boolean> {
  try {
    return getWorkspaceGroup(knownFlags ?? flagsOf(path, await fetchFolderFlagsBatch([path]))) !== 'default';
  } catch {
    return false;
  }
}

function flagsOf(path: string, map: FolderFlagsMap): FolderFlags | undefined {
  const key = folderKey(path);
  return map[path] ?? Object.entries(map).find(([folder]) => folderKey(folder) === key)?.[1];
}

export interface FolderFlagChange {
  path: string;
  /** "default" takes every type away. */
  flag: FolderTypeSlug;
  value: boolean;
  /** False limits "default" to the folder itself. */
  recursive?: boolean;
}

export function saveFolderFlag(change: FolderFlagChange): Promise<unknown> {
  return fetchJson('/api/folder-flags/set', { method: 'POST', body: change });
}

/** Whoever cannot tell lets it pass; the server's own rules still hold. */
export async function isRetypeBlocked(path: string): Promise<boolean> {
  return (await fetchRetypeVerdict({ path }))?.blocked === true;
}

/** Whether files would lose marks that they have by themselves, such as "AI Generated". */
export async function wouldLoseMarks(path: string, newType: ContentTypeGroup): Promise<boolean> {
  return (await fetchRetypeVerdict({ path, groupId: newType }))?.losesMarks === true;
}

async function fetchRetypeVerdict(query: Record<string, string>): Promise<RetypeVerdict | null> {
  try {
    const address = `/api/workspaces/retype-eligibility?${new URLSearchParams(query)}`;
    const { ok, body } = await callServer<RetypeVerdict>(address);
    return ok ? body : null;
  } catch {
    return null;
  }
}
