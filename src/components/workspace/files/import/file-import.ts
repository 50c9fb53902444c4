import { useQueryClient } from '@tanstack/react-query';
import { type ChangeEvent, type RefObject, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { LIBRARY_EXTENSIONS, VIDEO_EXTENSIONS } from '../../../../../common/library/media-types';
import { describeServerError } from '../../../../lib/client/api';
import { getClientLogger } from '../../../../lib/client/client-log';
import { folderContentsKey } from '../../../../lib/client/queries';
import { copyIntoFolder, findDuplicates, pickFilesOnServer } from '../../../../lib/files/local-import';
import { fileNameOf } from '../../../../lib/files/paths';
import {
  type DuplicateAction,
  finishedEntry,
  startedEntries,
  type UploadProgressEntry,
  uploadFiles,
} from '../../../../lib/files/upload';
import { settingOrDefault, useSettings } from '../../../../lib/settings/settings';
import { desktopApi } from '../../../../lib/shell/desktop';
import { writeStored } from '../../../../lib/shell/page-storage';
import { isTouchDevice } from '../../../../lib/shell/service-worker';
import { notify } from '../../../../lib/shell/toast';
import { PICKER_RECOVERY_KEY, takeInterruptedPick } from '../../state/interrupted-pick';
import { screen } from '../../state/screen-state';
import type { DuplicateImportDialogProps } from './DuplicateImportDialog';
import type { UploadProgressDialogProps } from './UploadProgressDialog';

interface FileImport {
  /** Lets the user pick files, and brings them into the folder. */
  pickFilesForImport: (folder: string) => Promise<void>;
  uploadDialogProps: UploadProgressDialogProps;
  duplicateDialogProps: DuplicateImportDialogProps;
  /** For a hidden file field: the picker of browsers that have no other. */
  pickerInput: {
    ref: RefObject<HTMLInputElement | null>;
    accept: string;
    onChange: (event: ChangeEvent<HTMLInputElement>) => void;
  };
}

/** Picked files that wait for a word on those whose names are taken. */
interface PendingImport {
  duplicates: readonly string[];
  answer: (action: DuplicateAction) => Promise<void>;
}

type ShowEntries = (entries: readonly UploadProgressEntry[]) => void;

export function useFileImport(isTouchLayout = false): FileImport {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const { settings } = useSettings();
  const [entries, setEntries] = useState<readonly UploadProgressEntry[] | null>(null);
  const [pending, setPending] = useState<PendingImport | null>(null);
  const pickerInput = useRef<HTMLInputElement>(null);
  const pickerTarget = useRef<string>(undefined);

  const refreshListings = (destination: string) => {
    for (const folder of new Set([destination, screen.get().selectedFolder])) {
      if (folder) void queryClient.invalidateQueries({ queryKey: folderContentsKey(folder) });
    }
  };

  const askAboutDuplicates = async <Picked extends { name: string }>(
    files: readonly Picked[],
    destination: string,
    bringIn: (files: readonly Picked[], show: ShowEntries, action?: DuplicateAction) => Promise<void>,
  ) => {
    const isAsked = settingOrDefault(settings, 'importDuplicateAction') === 'ask';
    const names = files.map(({ name }) => name);
    const duplicates = isAsked ? await findDuplicates(names, destination) : [];
    if (duplicates.length === 0) return bringIn(files, setEntries);
    const answer = (action: DuplicateAction) => {
      // Told to skip, the server would also skip one of two new files that share a name, which nobody was asked about.
      const skipped = new Set(action === 'skip' ? duplicates : []);
      const leftOut = files.filter(({ name }) => skipped.has(name)).map(skippedEntry);
      const others = files.filter(({ name }) => !skipped.has(name));
      return bringIn(others, (started) => setEntries([...leftOut, ...started]), 'rename');
    };
    setPending({ duplicates, answer });
  };

  const importWithDuplicateCheck = (files: readonly File[], destination: string) =>
    askAboutDuplicates(files, destination, async (wanted, show, action) => {
      rememberUpload(destination);
      // On a mobile line a request that breaks off should cost one file.
      const results = await uploadFiles(wanted, destination, action, show, isTouchLayout ? 1 : undefined);
      if (results.every(({ status }) => status !== 'error')) forgetPick();
      refreshListings(destination);
    });

  const importLocalPaths = async (destination: string): Promise<'no picker' | undefined> => {
    try {
      const paths = await pickFilesOnServer();
      if (paths === 'no picker') return paths;
      if (paths.length === 0) return undefined;
      const files = paths.map((path) => ({ name: fileNameOf(path), path }));
      await askAboutDuplicates(files, destination, async (wanted, show, duplicateAction) => {
        const started = startedEntries(wanted.map(({ name }) => name));
        show(started);
        if (wanted.length === 0) return;
        const answer = await copyIntoFolder({
          paths: wanted.map(({ path }) => path),
          destination,
          duplicateAction,
        }).catch((error) => describeServerError(error, t));
        show(started.map((entry) => finishedEntry(entry, answer)));
        refreshListings(destination);
      });
    } catch (error) {
      getClientLogger('ui').error('local import failed', { op: 'upload', error: String(error) });
      notify.error(describeServerError(error, t));
    }
    return undefined;
  };

  const openPickerInput = (folder: string) => {
    rememberPick(folder);
    pickerTarget.current = folder;
    // React passes this event on only for dialogs.
    const onCancel = () => {
      forgetPick();
      endImport();
    };
    pickerInput.current?.addEventListener('cancel', onCancel, { once: true });
    pickerInput.current?.click();
  };

  const pickFilesForImport = async (folder: string) => {
    // Its own picker offers the camera roll.
    if (isTouchLayout && isTouchDevice()) return openPickerInput(folder);
    // The browser sits on the server's machine: the files need no upload.
    if (isLocalBrowser() && (await importLocalPaths(folder)) !== 'no picker') return;
    const picked = await pickInWindow(folder);
    if (picked === 'unavailable') openPickerInput(folder);
    else if (picked.length > 0) await importWithDuplicateCheck(picked, folder);
    else endImport();
  };

  const onPickerChange = ({ currentTarget: input }: ChangeEvent<HTMLInputElement>) => {
    forgetPick();
    const files = [...(input.files ?? [])];
    const destination = pickerTarget.current ?? screen.get().selectedFolder;
    pickerTarget.current = undefined;
    // Otherwise the same files, picked again, would be no change.
    input.value = '';
    if (files.length > 0 && destination) void importWithDuplicateCheck(files, destination);
    else endImport();
  };

  return {
    pickFilesForImport,
    uploadDialogProps: {
      files: entries,
      onClose: () => {
        setEntries(null);
        forgetPick();
        endImport();
      },
    },
    duplicateDialogProps: {
      duplicates: pending?.duplicates ?? null,
      onChoice: (action) => {
        setPending(null);
        void pending?.answer(action);
      },
      onCancel: () => {
        setPending(null);
        endImport();
      },
    },
    pickerInput: {
      ref: pickerInput,
      accept: MEDIA_PICKER_ACCEPT,
      onChange: onPickerChange,
    },
  };
}

const skippedEntry = ({ name }: { name: string }): UploadProgressEntry => ({
  name,
  status: 'skipped',
  progress: 1,
});

const endImport = () => screen.set({ importing: false });

function isLocalBrowser(): boolean {
  return !desktopApi().isDesktopApp && ['localhost', '127.0.0.1'].includes(window.location.hostname);
}

// Some systems throw the page away meanwhile; the next start reads where the files were to go.

function rememberPick(folder: string): void {
  screen.set({ importing: true });
  writeStored(
    PICKER_RECOVERY_KEY,
    JSON.stringify({ folder, ts: Date.now(), files: [...screen.get().selection] }),
  );
}

/**
 * Only where a finger is the main pointer. On a desktop, also on one with a touch screen, another tab would find the note
 * and say that this page was lost.
 */
function rememberUpload(folder: string): void {
  if (matchMedia('(pointer: coarse)').matches) writeStored(PICKER_RECOVERY_KEY, JSON.stringify({ folder }));
}

function forgetPick(): void {
  takeInterruptedPick(Date.now());
}

/** Only what the library lists: an iPhone or a Mac that is not asked for its own format hands over a JPEG. */
const MEDIA_PICKER_ACCEPT = [
  'image/jpeg',
  'image/png',
  'video/mp4',
  'video/quicktime',
  ...LIBRARY_EXTENSIONS,
].join(',');

interface FilePickerWindow {
  showOpenFilePicker?: (options: {
    multiple: boolean;
    excludeAcceptAllOption: boolean;
    types: { description: string; accept: Record<string, string[]> }[];
  }) => Promise<{ getFile: () => Promise<File> }[]>;
}

/** No files when the user thought better of it. */
async function pickInWindow(folder: string): Promise<File[] | 'unavailable'> {
  const { showOpenFilePicker } = window as FilePickerWindow;
  if (!showOpenFilePicker) return 'unavailable';
  rememberPick(folder);
  try {
    const handles = await showOpenFilePicker({
      multiple: true,
      excludeAcceptAllOption: false,
      types: [
        // All pictures would bring in formats that the library does not list.
        {
          description: 'Images & Videos',
          accept: { 'image/jpeg': [...LIBRARY_EXTENSIONS], 'video/*': [...VIDEO_EXTENSIONS] },
        },
      ],
    });
    return await Promise.all(handles.map((handle) => handle.getFile()));
  } catch (error) {
    return error instanceof DOMException && error.name === 'AbortError' ? [] : 'unavailable';
  } finally {
    forgetPick();
  }
}
