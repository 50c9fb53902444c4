/*
 * Copies, pastes, replaces texts and refreshes for the open folder, with the shared screen state
 * as the source of what is open and chosen. Asynchronous work runs inside orSay, which turns a
 * thrown error into a notice; refreshes also pass whileRefreshing, which lets one run at a time.
 * After a change on the server the matching queries are invalidated, so that the page reads them
 * again.
 */
import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { describeServerError } from '../../../lib/client/api';
import { flushPendingSettingWrites } from '../../../lib/client/pending-writes';
import { folderContentsKey } from '../../../lib/client/queries';
import { copyFiles } from '../../../lib/files/files';
import { clearFolderThumbnails } from '../../../lib/files/media';
import { refreshFolderMetadata, replaceInMetadata } from '../../../lib/folders/folder-metadata';
import { notify } from '../../../lib/shell/toast';
import { formatErrorSummary } from '../../../lib/text/format';
import type { Translate } from '../../../lib/text/i18n';
import { useLatest } from '../../../lib/view/use-latest';
import { syncTasks } from '../../../processing/tasks/queue-sync';
import { clearThumbnailCache } from '../grid/thumbnails/picture-loader';
import { ask } from '../state/questions';
import { screen } from '../state/screen-state';
import { getSelectedFiles } from '../state/selection';

/** A double click means one paste. */
const DOUBLE_CLICK_MS = 500;

interface ScreenActionServices {
  queryClient: QueryClient;
  t: Translate;
  /** Reads the metadata of the open folder's files that the index does not know yet. */
  rescan: () => void;
  /** Told when texts were replaced, which what a search has found may no longer have. */
  onReplaced: () => void;
}

/** What the screen itself does with files. What fails is said. */
export interface ScreenActions {
  copySelection: () => void;
  /** Into the open folder, or another. What was copied can be pasted again. */
  pasteFiles: (folder?: string) => Promise<void>;
  replaceInFolder: (find: string, replace: string, scope: string[], caseSensitive: boolean) => void;
  refreshFolder: () => Promise<void>;
  /** As refreshing, but nothing that is remembered of the folder's files is trusted. */
  forceRescanFolder: () => Promise<void>;
}

/**
 * Takes a function instead of the services themselves: an action asks for them when it runs, so
 * the actions can stay the same while the translation or the callbacks change.
 */
export function createScreenActions(services: () => ScreenActionServices): ScreenActions {
  // The promise ends when the refetch is over. Refreshing waits for it; pasting and replacing let
  // it run on.
  const readFolderAgain = (folder: string) =>
    services().queryClient.invalidateQueries({ queryKey: folderContentsKey(folder) });

  // Matches the queries whose key begins with 'metadata'. Those in use are read again now, the
  // others are only marked stale.
  const readMetadataAgain = () =>
    services().queryClient.invalidateQueries({ queryKey: ['metadata'], refetchType: 'active' });

  /** Under way, or just over. */
  const pastes = new Set<string>();

  // The error ends here, so the steps that follow an awaited orSay still run after a failure:
  // taking back refreshing, and starting the timer that forgets a paste.
  const orSay = async (work: () => Promise<void>) => {
    try {
      await work();
    } catch (error) {
      notify.error(describeServerError(error, services().t));
    }
  };

  const whileRefreshing = async (work: (folder: string) => Promise<void>) => {
    // Nothing is awaited between this read and the set below, so two calls in a row cannot both
    // get past the check. The folder is also fixed here: opening another one meanwhile does not
    // redirect the work.
    const { selectedFolder, refreshing } = screen.get();
    if (!selectedFolder || refreshing) return;
    screen.set({ refreshing: true });
    await orSay(() => work(selectedFolder));
    screen.set({ refreshing: false });
  };

  return {
    copySelection: () => {
      const files = getSelectedFiles();
      // With nothing selected, the files copied earlier stay ready to paste.
      if (files.length > 0) screen.set({ copiedFiles: files.map(({ path }) => path) });
    },

    pasteFiles: async (folder) => {
      const { copiedFiles, selectedFolder } = screen.get();
      const targetFolder = folder ?? selectedFolder;
      if (copiedFiles.length === 0 || !targetFolder) return;
      // Target and files together make the key, as in ["/open",["/a.jpg"]], so the same files may
      // go to a second folder at once.
      const paste = JSON.stringify([targetFolder, copiedFiles]);
      if (pastes.has(paste)) return;
      pastes.add(paste);
      await orSay(async () => {
        const { errors } = await notify.during(
          services().t('workspace:contextMenu.copying', { count: copiedFiles.length }),
          copyFiles(copiedFiles, targetFolder),
        );
        // Comes before the look at the errors, because some files may have been copied although
        // others failed.
        void readFolderAgain(targetFolder);
        if (errors.length === 0) return;
        const title = services().t('workspace:contextMenu.pasteErrorAlert');
        notify.error(formatErrorSummary(title, errors));
      });
      // The time starts when the copying is over, so a repeat is ignored for as long as that takes
      // and 500 ms more, also after a failure.
      setTimeout(() => pastes.delete(paste), DOUBLE_CLICK_MS);
    },

    replaceInFolder: (find, replace, scope, caseSensitive) => {
      // Read when the question is asked, not when it is answered, so the texts are replaced in the
      // folder that the user was asked about.
      const { selectedFolder: folder } = screen.get();
      if (!folder) return;
      const { t } = services();
      // The translated names are for the question only; the server gets the scope as it came.
      const fields = scope.map((field) => t(`workspace:grid.field.${field}`)).join(', ');
      ask({
        title: {
          key: 'workspace:grid.replaceConfirm',
          values: { find, replace, scope: fields },
        },
        description: { key: 'workspace:grid.replaceHidden' },
        confirm: { key: 'workspace:grid.replaceAll' },
        onConfirm: () =>
          orSay(async () => {
            // A text that arrived afterwards would bring back what was replaced.
            await flushPendingSettingWrites();
            const { updatedCount } = await replaceInMetadata({ folder, find, replace, scope, caseSensitive });
            notify.success(t('workspace:grid.replaced', { count: updatedCount }));
            void readFolderAgain(folder);
            void readMetadataAgain();
            services().onReplaced();
          }),
      });
    },

    refreshFolder: () =>
      whileRefreshing(async (folder) => {
        const { queryClient, rescan } = services();
        void readMetadataAgain();
        void queryClient.invalidateQueries({ queryKey: ['subfolders'] });
        await readFolderAgain(folder);
        // Comes after the listing has been read again and before the tasks are synced, so a
        // failing sync does not prevent it.
        rescan();
        await syncTasks();
      }),

    forceRescanFolder: () =>
      whileRefreshing(async (path) => {
        // The server's pictures go first. If the page forgot its own before that, it could fetch
        // an old one again in between.
        await clearFolderThumbnails(path);
        clearThumbnailCache();
        await refreshFolderMetadata(path);
        void readMetadataAgain();
        await readFolderAgain(path);
        services().rescan();
      }),
  };
}

/** The same functions at every render. */
export function useScreenActions(
  ownServices: Pick<ScreenActionServices, 'rescan' | 'onReplaced'>,
): ScreenActions {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const latest = useLatest({ queryClient, t, ...ownServices });
  // Made once per mount, which also keeps the set of recent pastes from being lost at a render.
  return useMemo(() => createScreenActions(() => latest.current), []);
}

/** Takes a workspace off the list. Its files stay on disk, and its folder stays open. */
export function askToRemoveWorkspace(path: string, remove: (path: string) => void): void {
  ask({
    title: { key: 'workspace:folderTree.removeWorkspaceConfirmTitle' },
    description: { key: 'workspace:folderTree.removeWorkspaceConfirmDescription', values: { path } },
    confirm: { key: 'workspace:folderTree.removeWorkspaceConfirmAction' },
    destructive: true,
    onConfirm: () => remove(path),
  });
}
