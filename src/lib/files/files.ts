import type { QueryClient } from '@tanstack/react-query';
import type { TrackedAgency } from '../../../common/library';
import { callServer, describeServerError, fetchJson } from '../client/api';
import { copyToClipboard } from '../shell/clipboard';
import { desktopApi } from '../shell/desktop';
import { isDialogOpen } from '../shell/dialogs';
import { notify } from '../shell/toast';
import type { Translate } from '../text/i18n';
import { parentFolderOf } from './paths';

/** Opens a file or folder in the program that the system uses for it. */
export async function openInSystem(path: string): Promise<void> {
  const { openPath } = desktopApi();
  if (openPath) await openPath(path);
  else await callServer('/api/open-in-explorer', { method: 'POST', body: { path } });
}

/** Copies the text, through the server where the browser does not let the page at the clipboard. */
export async function copyText(text: string, t: Translate): Promise<void> {
  if (await copyToClipboard(text)) return;
  try {
    await fetchJson('/api/clipboard', { method: 'POST', body: { text } });
  } catch (error) {
    notify.error(describeServerError(error, t));
  }
}

export interface MoveFilesAnswer {
  /** The files' new paths. */
  moved: string[];
  /** Files that stayed where they were, and why. */
  errors: { file: string; error: string }[];
}

export function moveFiles(files: readonly string[], destination: string): Promise<MoveFilesAnswer> {
  return fetchJson('/api/files/move', { method: 'POST', body: { files, destination } });
}

/** Reads the listings again that show any of the files, each once. */
export function invalidateFolderContentsOf(queryClient: QueryClient, paths: Iterable<string>): void {
  for (const folder of new Set(Array.from(paths, parentFolderOf))) {
    void queryClient.invalidateQueries({ queryKey: ['folder-contents', folder] });
  }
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
      invalidateFolderContentsOf(queryClient, [path]);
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

/** Names that Windows refuses are refused everywhere: the drive may go on to another computer. */
export function stripIllegalFilenameChars(name: string): string {
  return name.replace(/[<>:"/\\|?*]/g, '').trim();
}

/** A video that did not load is asked for once more after this time. */
export const PREVIEW_STREAM_RETRY_MS = 1000;

// Texts that name the files of an action

export function deleteConfirmText(t: Translate, names: readonly string[]): string {
  const [name] = names;
  return names.length === 1
    ? t('common:dialog.confirmDeleteFile', { name })
    : t('common:dialog.confirmDeleteFiles', { count: names.length });
}

export function statusRefreshFilesLabel(
  files: readonly { name: string }[],
  t: Translate,
  agency: TrackedAgency = 'adobe',
): string {
  const [file] = files;
  return file && files.length === 1
    ? file.name
    : t(`workspace:${agency}StatusRefresh.filesLabel`, { count: files.length });
}
