import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { describeServerError } from '../../../../lib/client/api';
import { getClientLogger } from '../../../../lib/client/client-log';
import { getWindowErrorDetails } from '../../../../lib/client/error-logging';
import { flushPendingSettingWrites } from '../../../../lib/client/pending-writes';
import { ALL_FOLDER_CONTENTS } from '../../../../lib/client/queries';
import { folderPathPrefixes, isPathWithin, parentFolderOf, rebasePath } from '../../../../lib/files/paths';
import { countFolderFiles, moveFolder } from '../../../../lib/folders/folders';
import { refetchStaleSubfolders } from '../../../../lib/folders/subfolders';
import { notify } from '../../../../lib/shell/toast';
import { isGridEditLocked } from '../../../../lib/view/grid-edit-lock';
import { useLatest } from '../../../../lib/view/use-latest';
import {
  askMoveConsent,
  endEditModeAfterMove,
  FOLDER_MOVE_POLL_MS,
  folderMoveErrorText,
  MOVE_DIVERGED_CODE,
  type MoveConsent,
  type MoveOptions,
  type MoveRequest,
  movedFolderPath,
  refuseFolderMoveIfBusy,
} from './move-consent';

export interface FolderMoveRequest extends MoveRequest {
  /** The folder to move it into. */
  target: string;
  /** Whether the folder takes the content type of where it goes. */
  updateContentType: boolean;
}

interface FolderMoveResult {
  source: string;
  newPath: string;
  consent?: MoveConsent | null;
}

/** The folder lies in one place, and the database has it in another. */
export interface FolderDivergence {
  source: string;
  destination: string;
  message?: string;
}

export interface FolderMove {
  startFolderMove: (request: FolderMoveRequest) => void;
  movingFolder: boolean;
  /** The share of the files that have arrived; null while nobody knows. */
  moveProgress: number | null;
  /** Stops waiting. The server goes on. */
  cancelMove: () => void;
  divergence: FolderDivergence | null;
  reportDivergence: (source: string, destination: string, message?: string) => void;
  dismissDivergence: () => void;
}

interface FolderMoveOptions extends MoveOptions {
  onFolderMoved?: (result: FolderMoveResult) => void;
}

/** Moves one folder at a time, which takes minutes from drive to drive. Whatever goes wrong is shown. */
export function useFolderMove(options: FolderMoveOptions = {}): FolderMove {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const [moving, setMoving] = useState<{ progress: number | null } | null>(null);
  const [divergence, setDivergence] = useState<FolderDivergence | null>(null);
  /** The move that is being waited for. An answer to any other comes too late. */
  const running = useRef<{ request: FolderMoveRequest; stopCounting: () => void } | null>(null);
  const latest = useLatest(options);
  useEffect(() => () => running.current?.stopCounting(), []);

  const stopWaiting = useCallback(() => {
    running.current?.stopCounting();
    running.current = null;
    setMoving(null);
  }, []);

  const reportDivergence = useCallback(
    (source: string, destination: string, message?: string) =>
      setDivergence({ source, destination, message }),
    [],
  );

  const startFolderMove = useCallback(
    async (request: FolderMoveRequest): Promise<void> => {
      const { source, target, updateContentType, consent } = request;
      const processingPaths = latest.current.processingPaths ?? request.processingPaths;
      if (refuseFolderMoveIfBusy(running.current !== null, source, processingPaths, t)) return;
      if (askMoveConsent(latest.current, request, (again) => void startFolderMove(again))) return;

      const stopCounting = countArrivals(source, target, (progress) => setMoving({ progress }));
      const move = { request, stopCounting };
      running.current = move;
      setMoving({ progress: null });
      try {
        // What was typed for its files is stored under their old paths.
        await flushPendingSettingWrites();
        const answer = await moveFolder(source, target, updateContentType);
        const { path: newPath, error, typeFailed, isSourceLeft } = answer;
        if (isSourceLeft) notify.warning(t('workspace:folderTree.moveSourceLeft', { source }));
        if (running.current !== move) {
          // Who stopped waiting looked where the folder is. That it stays there is news.
          if (error) notify.error(folderMoveErrorText(error, t));
          return;
        }
        if (error?.code === MOVE_DIVERGED_CODE) {
          reportDivergence(source, movedFolderPath(source, target), error.message);
        } else if (error) {
          notify.error(folderMoveErrorText(error, t));
        } else {
          const result = { source, newPath, consent };
          if (typeFailed) notify.error(t('workspace:folderTree.retypeFailed'));
          follow('screen', () => latest.current.onFolderMoved?.(result));
          forgetMovedFolder(queryClient, source, target);
        }
      } catch (error) {
        if (running.current === move) notify.error(describeServerError(error, t));
      }
      if (running.current === move) stopWaiting();
    },
    [queryClient, t, reportDivergence, stopWaiting],
  );

  const cancelMove = useCallback(() => {
    if (!running.current) return;
    const { source, target } = running.current.request;
    stopWaiting();
    refreshTree(queryClient, source, target);
    notify.warning(t('workspace:folderTree.moveOutcomeUnknown'));
  }, [queryClient, t, stopWaiting]);

  return {
    startFolderMove: useCallback((request) => void startFolderMove(request), [startFolderMove]),
    movingFolder: moving !== null,
    moveProgress: moving?.progress ?? null,
    cancelMove,
    divergence,
    reportDivergence,
    dismissDivergence: useCallback(() => setDivergence(null), []),
  };
}

/** Tells again and again how much of the folder has arrived. Returns what ends it. */
function countArrivals(source: string, target: string, onProgress: (share: number) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopped = false;
  const countAgain = (total: number) => {
    timer = setTimeout(async () => {
      const arrived = await countFolderFiles(movedFolderPath(source, target)).catch(() => null);
      if (stopped) return;
      // The last file may have arrived and the database still be at work.
      if (arrived !== null) onProgress(Math.min(arrived / total, 0.99));
      countAgain(total);
    }, FOLDER_MOVE_POLL_MS);
  };
  countFolderFiles(source).then(
    (total) => {
      if (total > 0 && !stopped) countAgain(total);
    },
    () => {},
  );
  return () => {
    stopped = true;
    clearTimeout(timer);
  };
}

/** Lets something that knows the old path go along. The move itself is over and must not seem to fail. */
function follow(name: string, run: () => void): void {
  try {
    run();
  } catch (error) {
    const details = getWindowErrorDetails(error);
    getClientLogger('files').error(`folder-move ${name} follow failed`, { op: 'folder-move', ...details });
  }
}

function forgetMovedFolder(queryClient: QueryClient, source: string, target: string): void {
  queryClient.removeQueries({
    queryKey: ALL_FOLDER_CONTENTS,
    predicate: ({ queryKey }) => isPathWithin(String(queryKey[1]), source),
  });
  void queryClient.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS });
  refreshTree(queryClient, source, target);
  void queryClient.invalidateQueries({ queryKey: ['folder-flags'] });
}

function refreshTree(queryClient: QueryClient, source: string, target: string): void {
  const folders = [parentFolderOf(source), target];
  for (const folder of folders) void queryClient.invalidateQueries({ queryKey: ['subfolders', folder] });
  refetchStaleSubfolders(queryClient, folders);
}

type FollowPaths = (oldFolder: string, newFolder: string) => void;

/** What to call with each moved folder, so that the screen goes along with it. */
export function useFollowMovedFolder(
  openFolder: string | null,
  navigate: (folder: string) => void,
  setExpandedPaths: (change: (paths: ReadonlySet<string>) => ReadonlySet<string>) => void,
  followRecent: FollowPaths,
  followHistory: FollowPaths,
): (result: FolderMoveResult) => void {
  const { t } = useTranslation();
  return ({ source, newPath, consent }) => {
    follow('recent-folders', () => followRecent(source, newPath));
    follow('history', () => followHistory(source, newPath));
    const openPath = rebasePath(openFolder, source, newPath);
    setExpandedPaths((paths) => followExpanded(paths, source, newPath, openPath));
    if (openPath === null) return;
    if (isGridEditLocked()) endEditModeAfterMove(consent, t);
    navigate(openPath);
  };
}

/** Shows the open folder where it is now. The same set when there is nothing to change. */
function followExpanded(
  paths: ReadonlySet<string>,
  source: string,
  newPath: string,
  openPath: string | null,
): ReadonlySet<string> {
  const followed = new Set([...paths].map((path) => rebasePath(path, source, newPath) ?? path));
  for (const path of openPath === null ? [] : folderPathPrefixes(openPath)) followed.add(path);
  const isSame = followed.size === paths.size && [...followed].every((path) => paths.has(path));
  return isSame ? paths : followed;
}
