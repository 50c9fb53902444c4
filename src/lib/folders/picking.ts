import type { BrowsedFolder } from '../../../common/library/records';
import { callServer, fetchJson } from '../client/api';
import { desktopApi } from '../shell/desktop';

/* Choosing a folder of the computer that the server runs on. */

/** Null when the user chose nothing. The server's picker cannot tell that from not being there at all. */
export async function pickFolder(): Promise<{ path: string } | null | 'no picker'> {
  const pick = desktopApi().pickFolder;
  if (pick) {
    const path = await pick();
    return path ? { path } : null;
  }
  const { ok, body } = await callServer<{ path: string | null }>('/api/pick-folder');
  return ok && body?.path ? { path: body.path } : 'no picker';
}

/** One step of the page's own picker, for where the system has none to show. */
export function browse(path: string): Promise<BrowsedFolder> {
  return fetchJson(`/api/browse${path ? `?path=${encodeURIComponent(path)}` : ''}`);
}
