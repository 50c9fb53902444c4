import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WorkspaceListEntry } from '../../../../../common/library/records';
import { describeServerError } from '../../../../lib/client/api';
import { flushPendingSettingWrites } from '../../../../lib/client/pending-writes';
import { folderContentsKey } from '../../../../lib/client/queries';
import {
  fileNameOf,
  isPathWithin,
  isSameInsideOrParent,
  joinPath,
  parentFolderOf,
} from '../../../../lib/files/paths';
import { deleteFolderWarning, type FolderFlagsMap } from '../../../../lib/folders/folder-flags';
import { CONTENT_TYPE_GROUPS } from '../../../../lib/folders/folder-types';
import { createFolder, deleteFolder, renameFolder } from '../../../../lib/folders/folders';
import { notify } from '../../../../lib/shell/toast';
import { ConfirmDialog } from '../../../common/ConfirmDialog';
import { PromptDialog } from '../../../common/PromptDialog';
import { useUploadMarkActions } from '../../../deliveries/UploadMarks';
import { useStatusMarkActions } from '../../../statuses/StatusMarks';
import type { SetFolderFlag } from '../../folders/folder-flags';
import { MoveToFolderPicker } from '../../folders/moves/MoveToFolderPicker';
import { MOVE_DIVERGED_CODE, refuseFolderMoveIfBusy } from '../../folders/moves/move-consent';
import { ScanAllDialog } from '../../folders/scans/ScanAllDialog';
import { guardFolderSwitch } from '../../state/questions';
import type { FolderMoves } from '../folder-moves';
import type { FolderMenuProps } from './FolderMenu';

type Question =
  | { kind: 'create' | 'rename' | 'unset' | 'move' | 'scan'; path: string }
  | { kind: 'delete'; path: string; warning: string | null };

interface FolderActionsOptions {
  workspaces: readonly WorkspaceListEntry[];
  flags: FolderFlagsMap;
  processingPaths: ReadonlySet<string>;
  setFlag: SetFolderFlag['setFlag'];
  moves: FolderMoves;
  /** Something in the folder is to be seen now. */
  onOpened: (path: string) => void;
  onDeleted: (path: string) => void;
  onRenamed: (path: string, newPath: string) => void;
  onSelectFolder: (path: string) => void;
}

type Operations = Pick<
  FolderMenuProps['operations'],
  | 'onNewFolder'
  | 'onRenameFolder'
  | 'onDeleteFolder'
  | 'onMoveTo'
  | 'onScanAll'
  | 'onSetFlag'
  | 'onRefresh'
  | 'onStatusMark'
  | 'onUploadMark'
>;

/** What the menus do with one folder, and the questions that come first. `dialogs` must be on the page. */
export function useFolderActions(options: FolderActionsOptions): {
  operations: Operations;
  dialogs: ReactNode;
} {
  const { workspaces, flags, processingPaths, moves, setFlag, onSelectFolder } = options;
  const { t } = useTranslation('workspace');
  const queryClient = useQueryClient();
  const [question, setQuestion] = useState<Question | null>(null);
  const statusMarks = useStatusMarkActions();
  const uploadMarks = useUploadMarkActions();
  const close = () => setQuestion(null);

  const refreshSubfolders = (folder: string) =>
    void queryClient.invalidateQueries({ queryKey: ['subfolders', folder] });

  /** Renaming moves the files away from under whatever works on them. */
  const isBusy = (path: string) => refuseFolderMoveIfBusy(moves.isMoving, path, processingPaths, t);

  const create = async (parent: string, name: string) => {
    close();
    const outcome = await createFolder(parent, name);
    if (!outcome.ok) {
      notify.error(describeServerError(outcome.error, t));
      return;
    }
    options.onOpened(parent);
    refreshSubfolders(parent);
  };

  const rename = async (path: string, name: string) => {
    if (isBusy(path)) return;
    // What was typed for its files is stored under their old paths.
    await flushPendingSettingWrites();
    const parent = parentFolderOf(path);
    const outcome = await renameFolder(path, name);
    if (outcome.error) {
      const { code, message } = outcome.error;
      if (code === MOVE_DIVERGED_CODE) moves.reportDivergence(path, joinPath(parent, name), message);
      else notify.error(describeServerError(outcome.error, t));
      return;
    }
    // The server takes names that differ in letter case alone for one.
    if (outcome.path === path) notify.info(t('folderTree.renameLetterCase', { name }));
    refreshSubfolders(parent);
    void queryClient.invalidateQueries({ queryKey: ['workspaces'] });
    options.onRenamed(path, outcome.path);
    onSelectFolder(outcome.path);
  };

  const remove = async (path: string) => {
    close();
    const error = await deleteFolder(path).catch((reason: unknown) => reason);
    if (error) {
      notify.error(t('workspace:folderTree.deleteFailed', { reason: describeServerError(error, t) }));
      return;
    }
    options.onDeleted(path);
    refreshSubfolders(parentFolderOf(path));
  };

  const operations: Operations = {
    onNewFolder: (path) => setQuestion({ kind: 'create', path }),
    onRenameFolder: (path) => {
      if (!isBusy(path)) setQuestion({ kind: 'rename', path });
    },
    onDeleteFolder: async (path) => {
      const warning = await deleteFolderWarning(path, t, flags[path]);
      setQuestion({ kind: 'delete', path, warning });
    },
    onMoveTo: (path) => {
      if (moves.isMoving) notify.error(t('errors:folders.moveInProgress'));
      else setQuestion({ kind: 'move', path });
    },
    onScanAll: (path) => setQuestion({ kind: 'scan', path }),
    onSetFlag: (path, flag, value) => {
      const newType = CONTENT_TYPE_GROUPS.find(({ flagName }) => flagName === flag);
      const change = () => setFlag({ path, flag, value });
      if (flag === 'default') setQuestion({ kind: 'unset', path });
      // Unlike the others, this type leaves the files all their marks here.
      else if (!newType || flag === 'illustration') change();
      else void moves.guardMarks(path, newType.id, change);
    },
    onStatusMark: (folder, request) => statusMarks.ask(request, { folder }),
    onUploadMark: (folder, request) => uploadMarks.ask(request, { folder }),
    onRefresh: (path) => {
      void queryClient.invalidateQueries({
        queryKey: ['subfolders'],
        predicate: ({ queryKey }) => isPathWithin(String(queryKey[1]), path),
      });
      void queryClient.invalidateQueries({ queryKey: folderContentsKey(path) });
    },
  };

  const dialogOf = (asked: Question): ReactNode => {
    const { kind, path } = asked;
    const name = fileNameOf(path);
    switch (kind) {
      case 'create':
        return (
          <PromptDialog
            open
            title={t('subfolders.newFolderName')}
            onConfirm={(text) => void create(path, text)}
            onCancel={close}
          />
        );
      case 'rename':
        return (
          <PromptDialog
            open
            title={t('subfolders.renameFolder')}
            defaultValue={name}
            onConfirm={(text) => {
              close();
              // Asked first: afterwards the files of an open edit would be gone, whatever the answer.
              if (text !== name) guardFolderSwitch(() => void rename(path, text));
            }}
            onCancel={close}
          />
        );
      case 'delete':
        return (
          <ConfirmDialog
            open
            variant="destructive"
            title={t('common:dialog.confirmDelete', { name })}
            description={[t('folderTree.deleteOnlyEmpty'), asked.warning].filter(Boolean).join('\n\n')}
            confirmLabel={t('common:button.delete')}
            cancelLabel={t('common:button.cancel')}
            onConfirm={() => void remove(path)}
            onCancel={close}
          />
        );
      case 'unset':
        return (
          <ConfirmDialog
            open
            variant="destructive"
            title={t('folderTree.unsetConfirmTitle')}
            description={`${t('folderTree.unsetConfirmBody')}\n\n${t('folderTree.retypeLosesMarks')}`}
            confirmLabel={t('folderTree.unsetConfirmAction')}
            cancelLabel={t('common:button.cancel')}
            onConfirm={() => {
              close();
              setFlag({ path, flag: 'default', value: true });
            }}
            onCancel={close}
          />
        );
      case 'move':
        return (
          <MoveToFolderPicker
            open
            workspaces={workspaces}
            sourceFolder={path}
            onClose={close}
            onSelect={(target) => {
              if (isSameInsideOrParent(path, target)) return;
              close();
              moves.requestMove(path, target);
            }}
          />
        );
      case 'scan':
        return <ScanAllDialog folderPath={path} onClose={close} />;
    }
  };

  return { operations, dialogs: question ? dialogOf(question) : (statusMarks.dialog ?? uploadMarks.dialog) };
}
