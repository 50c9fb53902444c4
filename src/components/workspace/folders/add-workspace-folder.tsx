import { type ReactElement, useCallback, useState } from 'react';
import type { ContentTypeGroup } from '../../../../common/library/records';
import { pickFolder } from '../../../lib/folders/picking';
import { useWorkspaces } from '../../../lib/folders/workspaces';
import { notify } from '../../../lib/shell/toast';
import { FolderBrowserDialog } from './FolderBrowserDialog';
import { ScanAllDialog } from './scans/ScanAllDialog';

interface AddWorkspaceFolderOptions {
  /** For pages on another device, where the system's own dialog would open on the wrong screen. */
  skipNativePicker?: boolean;
  onSuccess?: (path: string, groupId?: ContentTypeGroup) => void;
}

interface AddWorkspaceFolder {
  addFolder: (groupId?: ContentTypeGroup) => Promise<void>;
  /** Both must be on the page. */
  browserDialog: ReactElement | null;
  scanDialog: ReactElement | null;
}

/** Lets the user choose a folder, adds it to the library and reads what is in it. */
export function useAddWorkspaceFolder({
  skipNativePicker = false,
  onSuccess,
}: AddWorkspaceFolderOptions = {}): AddWorkspaceFolder {
  const { addWorkspace } = useWorkspaces();
  const { triggerScan, scanDialog } = useScanDialog();
  /** The content type for the folder that is being looked for on the page. */
  const [browsingFor, setBrowsingFor] = useState<{ groupId?: ContentTypeGroup } | null>(null);

  const add = async (path: string, groupId?: ContentTypeGroup) => {
    const outcome = await addWorkspace(path, groupId);
    if (!outcome.ok) return notify.error(outcome.error);
    triggerScan(path);
    onSuccess?.(path, groupId);
  };

  const addFolder = async (groupId?: ContentTypeGroup) => {
    const picked = skipNativePicker ? 'no picker' : await pickFolder().catch(() => 'no picker' as const);
    if (picked === 'no picker') setBrowsingFor({ groupId });
    else if (picked) await add(picked.path, groupId);
  };

  const browserDialog = browsingFor && (
    <FolderBrowserDialog
      onClose={() => setBrowsingFor(null)}
      onSelect={(path) => void add(path, browsingFor.groupId)}
    />
  );
  return { addFolder, browserDialog, scanDialog };
}

/** A scan of all folders below one, followed in a dialog. */
function useScanDialog(): { triggerScan: (folder: string) => void; scanDialog: ReactElement | null } {
  const [folder, setFolder] = useState<string | null>(null);
  const close = useCallback(() => setFolder(null), []);
  const scanDialog = folder === null ? null : <ScanAllDialog folderPath={folder} onClose={close} />;
  return { triggerScan: setFolder, scanDialog };
}
