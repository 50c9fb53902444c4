import { useQueryClient } from '@tanstack/react-query';
import { Folder } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WorkspaceListEntry } from '../../../../common/library/records';
import { fileNameOf } from '../../../lib/files/paths';
import { useSubfolders } from '../../../lib/folders/subfolders';
import { Button } from '../../ui/button';
import { Spinner } from '../../ui/spinner';
import { moveFilesToFolder } from '../../workspace/folders/moves/move-files';
import { clearSelection, getSelectedFiles } from '../../workspace/state/selection';
import { closeOverlay } from '../phone-state';
import { ListRow, Sheet } from './Sheet';

/** Walks from the workspaces down to the folder that the selection is to go to. */
export function MobileMovePicker({
  workspaces,
}: {
  workspaces: readonly WorkspaceListEntry[];
}): ReactElement {
  const { t } = useTranslation('workspace');
  const queryClient = useQueryClient();
  const [stack, setStack] = useState<readonly string[]>([]);
  const folder = stack.at(-1);
  // Kept by folder, so a late answer is never taken for another's.
  const { data: subfolders = [], isLoading } = useSubfolders(folder ?? '', true);
  const rows = folder ? subfolders : workspaces;

  const moveTo = (destination: string) => {
    const files = getSelectedFiles();
    closeOverlay();
    clearSelection();
    void moveFilesToFolder(files, destination, queryClient, t);
  };
  return (
    <Sheet
      className="sheet h-[72dvh]"
      title={folder ? fileNameOf(folder) : t('mobile.moveTo')}
      onBack={folder ? () => setStack(stack.slice(0, -1)) : undefined}
      onClose={closeOverlay}
    >
      {/* There from the start, or a second tap on the first workspace would press it. */}
      <Button variant="primary" className="m-3" disabled={!folder} onClick={() => folder && moveTo(folder)}>
        {t('mobile.moveHere')}
      </Button>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {rows.map(({ path, name }) => (
          <ListRow
            key={path}
            icon={<Folder aria-hidden size={20} className="fill-yellow-500/25 text-yellow-500" />}
            label={name || path}
            onClick={() => setStack([...stack, path])}
          />
        ))}
        {rows.length === 0 && (
          <div className="flex justify-center p-8 text-muted-foreground">
            {isLoading ? <Spinner size={20} /> : t('folderBrowser.noSubfolders')}
          </div>
        )}
      </div>
    </Sheet>
  );
}
