import type { QueryClient } from '@tanstack/react-query';
import { callServer } from './api';
import { desktopApi } from './desktop';
import { isDialogOpen } from './dialogs';
import { parentFolderOf } from './paths';

/** Opens a file or folder in the program that the system uses for it. */
export async function openInSystem(path: string): Promise<void> {
  const { openPath } = desktopApi();
  if (openPath) await openPath(path);
  else await callServer('/api/open-in-explorer', { method: 'POST', body: { path } });
}

/** For pages that the browser does not let at the clipboard. Nobody waits for it. */
export function copyTextViaServer(text: string): void {
  callServer('/api/clipboard', { method: 'POST', body: { text } }).catch(() => {});
}

export interface MoveFilesAnswer {
  /** The files' new paths. */
  moved: string[];
  /** Files that stayed where they were, and why. */
  errors: { file: string; error: string }[];
}

export async function moveFiles(files: readonly string[], destination: string): Promise<MoveFilesAnswer> {
  const { ok, body } = await callServer<MoveFilesAnswer>('/api/files/move', {
    method: 'POST',
    body: { files, destination },
  });
  if (!ok || !body) throw new Error('Move failed');
  return body;
}

const FOLDER_REFRESH_DELAY_MS = 300;

/**
 * What to call with each file whose metadata was saved. Its metadata is read again at once; the folder's
 * listing only when a burst of saves is over.
 */
export function createMetadataSavedInvalidator(queryClient: QueryClient): (path: string) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (path) => {
    void queryClient.invalidateQueries({ queryKey: ['metadata', path] });
    clearTimeout(timer);
    timer = setTimeout(() => {
      void queryClient.invalidateQueries({ queryKey: ['folder-contents', parentFolderOf(path)] });
    }, FOLDER_REFRESH_DELAY_MS);
  };
}

export interface KeyBinding {
  key: string;
  /** Asked when the key is pressed. */
  when: () => boolean;
  handler: () => void;
}

/** Mac keyboards label Backspace "delete", and many of them have no other. */
export function deleteKeyBindings(
  platform: string | undefined,
  gridVisible: boolean,
  handler: () => void,
): KeyBinding[] {
  const keys = platform === 'darwin' ? ['Delete', 'Backspace'] : ['Delete'];
  return keys.map((key) => ({ key, when: () => gridVisible && !isDialogOpen(), handler }));
}
