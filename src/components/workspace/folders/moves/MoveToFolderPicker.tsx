import { useQueryClient } from '@tanstack/react-query';
import { FolderPlus } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FolderEntry, WorkspaceListEntry } from '../../../../../common/library/records';
import { folderKey } from '../../../../../common/paths';
import { describeServerError } from '../../../../lib/client/api';
import { folderContentsKey } from '../../../../lib/client/queries';
import { isSameInsideOrParent } from '../../../../lib/files/paths';
import { orderedContentTypeGroups } from '../../../../lib/folders/folder-types';
import { createFolder } from '../../../../lib/folders/folders';
import { fetchSubfolders } from '../../../../lib/folders/subfolders';
import { settingOrDefault, useSettings } from '../../../../lib/settings/settings';
import { notify } from '../../../../lib/shell/toast';
import { PromptDialog } from '../../../common/PromptDialog';
import { Button } from '../../../ui/button';
import { cn } from '../../../ui/cn';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { ScrollArea } from '../../../ui/display';
import { useFolderFlags } from '../folder-flags';
import { groupWorkspaces } from '../workspace-groups';
import { FolderPickerNode } from './FolderPickerNode';

interface MoveToFolderPickerProps {
  open: boolean;
  workspaces: readonly WorkspaceListEntry[];
  /** The folder that is to be moved; none when it is files. */
  sourceFolder?: string | null;
  onClose: () => void;
  onSelect: (path: string) => void;
}

/** Chooses where in the library files or a folder are to go. */
export function MoveToFolderPicker({ open, ...rest }: MoveToFolderPickerProps): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <Dialog open={open} onClose={rest.onClose} title={t('contextMenu.moveTo')} width={480}>
      <Picker {...rest} />
    </Dialog>
  );
}

/** Lives only while the dialog is open, so each opening starts afresh. */
function Picker({
  workspaces,
  sourceFolder = null,
  onClose,
  onSelect,
}: Omit<MoveToFolderPickerProps, 'open'>): ReactElement {
  const { t } = useTranslation('workspace');
  const queryClient = useQueryClient();
  const [selected, setSelected] = useState<string | null>(null);
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [naming, setNaming] = useState(false);
  const [creating, setCreating] = useState(false);

  const toggle = (path: string) =>
    setExpanded((open) => {
      const next = new Set(open);
      if (!next.delete(path)) next.add(path);
      return next;
    });

  const create = async (parent: string, name: string) => {
    setNaming(false);
    setCreating(true);
    const outcome = await createFolder(parent, name);
    if (outcome.ok) {
      const folders = withFolder(await fetchSubfolders(parent).catch(() => []), outcome);
      queryClient.setQueryData(['subfolders', parent], folders);
      void queryClient.invalidateQueries({ queryKey: folderContentsKey(parent) });
      setExpanded((open) => new Set(open).add(parent));
      setSelected(folders.find(isFolder(outcome.path))!.path);
    } else {
      notify.error(describeServerError(outcome.error, t));
    }
    setCreating(false);
  };

  const canMove =
    selected !== null && !creating && !(sourceFolder && isSameInsideOrParent(sourceFolder, selected));

  return (
    <>
      <DialogBody>
        <ScrollArea className="h-80 rounded border p-1">
          <WorkspaceGroups workspaces={workspaces}>
            {({ path, name, availability }) => (
              <FolderPickerNode
                key={path}
                path={path}
                name={name}
                availability={availability}
                level={0}
                sourceFolder={sourceFolder}
                selected={selected}
                expanded={expanded}
                onSelect={setSelected}
                onToggle={toggle}
              />
            )}
          </WorkspaceGroups>
        </ScrollArea>
      </DialogBody>
      <DialogFooter
        note={
          <Button busy={creating} disabled={selected === null} onClick={() => setNaming(true)}>
            {!creating && <FolderPlus />}
            {t('common:contextMenu.newFolder')}
          </Button>
        }
      >
        <Button onClick={onClose}>{t('common:button.cancel')}</Button>
        <Button variant="primary" disabled={!canMove} onClick={() => onSelect(selected!)}>
          {t('contextMenu.moveTo')}
        </Button>
      </DialogFooter>
      <PromptDialog
        open={naming}
        title={t('subfolders.newFolderName')}
        onConfirm={(name) => void create(selected!, name)}
        onCancel={() => setNaming(false)}
      />
    </>
  );
}

const isFolder = (path: string) => (folder: FolderEntry) => folderKey(folder.path) === folderKey(path);

/** Network drives may leave out for a while what was just made on them. */
function withFolder(folders: FolderEntry[], { path, name }: FolderEntry): FolderEntry[] {
  return folders.some(isFolder(path)) ? folders : [...folders, { path, name }];
}

function WorkspaceGroups({
  workspaces,
  children,
}: {
  workspaces: readonly WorkspaceListEntry[];
  children: (workspace: WorkspaceListEntry) => ReactElement;
}): ReactElement {
  const { t } = useTranslation('workspace');
  const { settings } = useSettings();
  const { data: flags } = useFolderFlags(workspaces.map(({ path }) => path));
  if (workspaces.length === 0) {
    return <p className="p-2 text-muted-foreground">{t('folderTree.noFolders')}</p>;
  }
  const order = orderedContentTypeGroups(settingOrDefault(settings, 'contentTypeOrder'));
  const groups = groupWorkspaces(workspaces, order, flags).filter(({ roots }) => roots.length > 0);
  return (
    <div role="tree" aria-label={t('contextMenu.moveTo')}>
      {groups.map(({ id, label, textClass, roots }) => (
        <div key={id} className="mb-2">
          <div className={cn('px-2 py-1 text-xs font-semibold', textClass)}>{label}</div>
          {roots.map(children)}
        </div>
      ))}
    </div>
  );
}
