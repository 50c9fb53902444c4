import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { findContainingRoot, parentFolderOf, pathInRootStyle, toPathKey } from '../../lib/files/paths';
import { useWorkspaces } from '../../lib/folders/workspaces';
import { useLatest } from '../../lib/view/use-latest';
import { announceAiFiles, createMetadataSavedInvalidator } from '../../processing/ai/file-news';
import { onWatchEvent, stopWatch } from '../../processing/ai/watch';
import { expandTreeTo, showFolder } from '../workspace/state/navigation';
import { forceExitEdit } from '../workspace/state/questions';
import { screen } from '../workspace/state/screen-state';

/** Shows what Auto does: the screen goes to the file that is being described. Auto ends with the screen. */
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
      }
    });
  }, [queryClient]);
  useEffect(() => stopWatch, []);
}

function showWatchedFile(path: string, roots: readonly string[]): void {
  const parent = parentFolderOf(path);
  if (toPathKey(parent) === toPathKey(screen.get().selectedFolder ?? '')) return;
  const folder = pathInRootStyle(parent, findContainingRoot(parent, roots) ?? parent);
  forceExitEdit(() => {
    showFolder(folder);
    expandTreeTo(folder);
  });
}
