import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { folderKey, pathBeforeDeletion, rootFinder } from '../../../common/paths';
import { parentFolderOf, pathInRootStyle } from '../../lib/files/paths';
import { useWorkspaces } from '../../lib/folders/workspaces';
import { isDialogOpen } from '../../lib/shell/dialogs';
import { isEditing } from '../../lib/view/grid-edit-lock';
import { useLatest } from '../../lib/view/use-latest';
import { announceAiFiles, createMetadataSavedInvalidator } from '../../processing/ai/file-news';
import { onWatchEvent, stopWatch, watchStore } from '../../processing/ai/watch';
import { takeFromSummary } from '../../processing/tasks/ai/ai-tasks';
import { expandTreeTo, openFolder } from '../workspace/state/navigation';
import { screen } from '../workspace/state/screen-state';

/** Shows what Auto does: the screen goes along to the folders in which it works. Auto ends with the screen. */
export function useFollowWatch(): void {
  const queryClient = useQueryClient();
  const workspaces = useLatest(useWorkspaces().workspaces);
  useEffect(() => {
    const invalidate = createMetadataSavedInvalidator(queryClient);
    return onWatchEvent((event) => {
      if (event.type === 'watch:processing') {
        showWatchedFile(
          event.filePath,
          workspaces.current.map(({ path }) => path),
        );
      } else if (event.type === 'watch:completed') {
        invalidate(event.filePath);
        announceAiFiles([event.filePath]);
        // Its run may be over before the page reads it.
        takeFromSummary(event.filePath);
      }
    });
  }, [queryClient]);
  useEffect(() => stopWatch, []);
}

/** The folders, by key, in which the screen has been together with Auto. */
let trail: { session: number; folders: string[]; isLeft: boolean } = {
  session: 0,
  folders: [],
  isLeft: false,
};

/** The hints of the open folder go with it, for instance, and so do the large picture and a file's menu. */
const isAtWork = () =>
  isEditing() || isDialogOpen() || !!document.activeElement?.closest('input, textarea, [role="menu"]');

/**
 * Goes to each folder once, and no more when the user has gone elsewhere: whoever looks at something else would be
 * fetched back with every file. Who types, edits, searches, answers a question or has chosen several files is left where
 * he is, until the next new one.
 */
function showWatchedFile(path: string, roots: readonly string[]): void {
  // It was deleted while it waited.
  if (pathBeforeDeletion(path) !== path) return;
  const { session } = watchStore.get();
  if (trail.session !== session) trail = { session, folders: [], isLeft: false };
  const { selectedFolder, groupFolders, selection, hasChosen, leftTab } = screen.get();
  const here = groupFolders ? null : folderKey(selectedFolder ?? '');
  const { folders } = trail;
  if (folders.length > 0 && here !== folders.at(-1)) trail.isLeft = true;

  const parent = parentFolderOf(path);
  const key = folderKey(parent);
  if (trail.isLeft || folders.includes(key)) return;
  if (here !== key && (isAtWork() || selection.size > 1 || leftTab === 'search')) return;
  folders.push(key);
  if (here === key) return;
  const folder = pathInRootStyle(parent, rootFinder(roots)(parent) ?? parent);
  openFolder(folder);
  // The user has not opened it: the next press may still be meant for the chosen photo.
  screen.set({ hasChosen });
  expandTreeTo(folder);
}
