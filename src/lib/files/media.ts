import type { EnrichedFile } from '../../../common/library/records';
import { callServer, fetchJson } from '../client/api';
import { readStored, writeStored } from '../shell/page-storage';
import { createStore, useField } from '../view/store';

/** What makes the address of a rewritten file new, and that of the next one which gets its name. */
export type FileVersion = Pick<EnrichedFile, 'path' | 'modifiedTime'> &
  Partial<Pick<EnrichedFile, 'size' | 'number'>>;

const RENEWED_KEY = 'cvo:thumbnails-renewed-at';

/** The browser keeps pictures for a day. After this time it has to ask for each of them again. */
const thumbnails = createStore({ renewedAt: readStored(RENEWED_KEY) });

/** To be called by what shows thumbnails: it is drawn again with their new addresses. */
export const useRenewedThumbnails = () => void useField(thumbnails, 'renewedAt');

/** The server makes 256 px when no size is asked for. */
export function thumbnailAddress(file: FileVersion, size?: number): string {
  const { renewedAt } = thumbnails.get();
  const sizePart = size ? `&size=${size}` : '';
  const renewal = renewedAt ? `&n=${renewedAt}` : '';
  return `/api/thumbnails?path=${encodeURIComponent(file.path)}${sizePart}&t=${versionOf(file)}${renewal}`;
}

/** All files of a burst may have one time. What a search has found has no size. */
function versionOf({ modifiedTime, size, number }: FileVersion): string {
  if (size) return `${modifiedTime}&b=${size}`;
  return number ? `${modifiedTime}&f=${number}` : String(modifiedTime);
}

/** The picture of a file that the user has opened. For tiles alone the server downloads nothing from the cloud. */
export function openedPictureAddress(file: FileVersion, size: number): string {
  return `${thumbnailAddress(file, size)}&open=1`;
}

export function videoAddress(file: FileVersion, retries: number): string {
  return `/api/stream?path=${encodeURIComponent(file.path)}&v=${versionOf(file)}&r=${retries}`;
}

/** Rejects only when the server cannot be reached. */
export async function prepareThumbnails(
  files: readonly Pick<EnrichedFile, 'path' | 'mediaType'>[],
): Promise<void> {
  const body = { files: files.map(({ path, mediaType }) => ({ path, mediaType })) };
  await callServer('/api/thumbnails/batch', { method: 'POST', body });
}

export async function clearFolderThumbnails(path: string): Promise<void> {
  await fetchJson('/api/thumbnails/clear-folder', { method: 'POST', body: { path } });
  const renewedAt = String(Date.now());
  writeStored(RENEWED_KEY, renewedAt);
  thumbnails.set({ renewedAt });
}
