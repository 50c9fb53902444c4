import { useQueryClient } from '@tanstack/react-query';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WorkspaceListEntry } from '../../../../../common/library/records';
import type { GridFile } from '../../lists/grid-file';
import { MoveToFolderPicker } from './MoveToFolderPicker';
import { moveFilesToFolder } from './move-files';

/** Lets the user choose where files are to go, and moves them there. */
export function useMoveFilesPicker(
  workspaces: readonly WorkspaceListEntry[],
  onMoved: () => void,
): {
  moveFiles: (files: readonly GridFile[]) => void;
  dialog: ReactElement;
} {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const [files, setFiles] = useState<readonly GridFile[]>([]);
  const close = () => setFiles([]);
  const dialog = (
    <MoveToFolderPicker
      open={files.length > 0}
      workspaces={workspaces}
      onClose={close}
      onSelect={(folder) => {
        close();
        void moveFilesToFolder(files, folder, queryClient, t).then(onMoved);
      }}
    />
  );
  return { moveFiles: setFiles, dialog };
}
