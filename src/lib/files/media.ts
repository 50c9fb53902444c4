import type { EnrichedFile } from '../../../common/library/records';
import { callServer, fetchJson } from '../client/api';

/** The time makes the address of a rewritten file new. */
type FileVersion = Pick<EnrichedFile, 'path' | 'modifiedTime'>;

/** The server makes 256 px when no size is asked for. */
export function thumbnailAddress({ path, modifiedTime }: FileVersion, size?: number): string {
  const sizePart = size ? `&size=${size}` : '';
  return `/api/thumbnails?path=${encodeURIComponent(path)}${sizePart}&t=${modifiedTime}`;
}

/** The picture of a file that the user has opened. For tiles alone the server downloads nothing from the cloud. */
export function openedPictureAddress(file: FileVersion, size: number): string {
  return `${thumbnailAddress(file, size)}&open=1`;
}

export function videoAddress({ path, modifiedTime }: FileVersion, retries: number): string {
  return `/api/stream?path=${encodeURIComponent(path)}&v=${modifiedTime}&r=${retries}`;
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
}
