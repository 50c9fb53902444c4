import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup, FolderFlags, WorkspaceListEntry } from '../../../../common/library/records';
import { getClientLogger } from '../../../lib/client/client-log';
import type { ChosenFile } from '../../../lib/files/numbers';
import { type FolderFlagsMap, wouldLoseMarks } from '../../../lib/folders/folder-flags';
import { CONTENT_TYPE_NAMES, contentTypeLabel } from '../../../lib/folders/folder-types';
import { notify } from '../../../lib/shell/toast';
import type { Translate } from '../../../lib/text/i18n';
import { ConfirmDialog } from '../../common/ConfirmDialog';
import { Button } from '../../ui/button';
import { Dialog, DialogFooter } from '../../ui/dialog';
import { type RetypeMode, useRetypeFolder } from '../folders/folder-flags';
import type { FolderMove } from '../folders/moves/folder-move';
import { type FolderMovePlan, planFolderMove } from '../folders/moves/folder-move-plan';
import { moveFilesToFolder } from '../folders/moves/move-files';
import { confirmExitEdit } from '../state/questions';
import { MoveFolderDialog } from './actions/MoveFolderDialog';

/** The part of the screen's folder move that the tree needs. */
export interface FolderMoveHandle
  extends Pick<FolderMove, 'startFolderMove' | 'movingFolder' | 'reportDivergence'> {
  /** For what remembers folders outside the tree. */
  followRename?: (oldPath: string, newPath: string) => void;
}

interface FolderMovesOptions {
  workspaces: readonly WorkspaceListEntry[];
  flags: FolderFlagsMap;
  processingPaths: ReadonlySet<string>;
  folderMove: FolderMoveHandle;
}

export interface FolderMoves {
  isMoving: boolean;
  reportDivergence: FolderMoveHandle['reportDivergence'];
  /** Asks first. */
  requestMove: (source: string, target: string) => void;
  moveFilesInto: (files: readonly ChosenFile[], target: string) => void;
  /** Gives a workspace the content type of a group; asks when it, or its files, would lose something. */
  requestRetype: (workspace: WorkspaceListEntry, group: ContentTypeGroup) => void;
  /** Asks before a new type takes marks from the files in a folder. */
  guardMarks: (path: string, newType: ContentTypeGroup, retype: () => void) => Promise<void>;
  dialogs: ReactNode;
}

interface LossOfMarks {
  path: string;
  newType: ContentTypeGroup;
  retype: () => void;
}

/** What can be dropped somewhere else in the tree, or sent there by a menu. */
export function useFolderMoves(options: FolderMovesOptions): FolderMoves {
  const { workspaces, flags, processingPaths, folderMove } = options;
  const { t } = useTranslation('workspace');
  const queryClient = useQueryClient();
  const retype = useRetypeFolder();
  const [plan, setPlan] = useState<FolderMovePlan | null>(null);
  const [untyping, setUntyping] = useState<WorkspaceListEntry | null>(null);
  const [loss, setLoss] = useState<LossOfMarks | null>(null);

  const refusesNow = () => {
    if (folderMove.movingFolder) notify.error(t('errors:folders.moveInProgress'));
    return folderMove.movingFolder;
  };

  const startMove = ({ source, target }: FolderMovePlan, updateContentType: boolean) => {
    setPlan(null);
    folderMove.startFolderMove({ source, target, updateContentType, processingPaths });
  };

  const answerUntyping = (workspace: WorkspaceListEntry, mode: RetypeMode) => {
    setUntyping(null);
    void retype(workspace.path, 'default', mode);
  };

  const guardMarks: FolderMoves['guardMarks'] = async (path, newType, change) => {
    if (await wouldLoseMarks(path, newType)) setLoss({ path, newType, retype: change });
    else change();
  };

  return {
    isMoving: folderMove.movingFolder,
    reportDivergence: folderMove.reportDivergence,
    requestMove: (source, target) => {
      const planned = refusesNow() ? null : planFolderMove(source, target, workspaces, flags);
      if (!planned) return;
      const { destWsRoot, crossType } = planned;
      getClientLogger('ui').debug('workspace boundary check', { op: 'folder-move', destWsRoot, crossType });
      setPlan(planned);
    },
    moveFilesInto: (files, target) => {
      if (files.length === 0 || refusesNow()) return;
      confirmExitEdit(() => void moveFilesToFolder(files, target, queryClient, t));
    },
    requestRetype: (workspace, group) => {
      if (group === 'default') setUntyping(workspace);
      else void guardMarks(workspace.path, group, () => void retype(workspace.path, group));
    },
    guardMarks,
    dialogs: (
      <>
        {plan && (
          <MoveFolderDialog
            plan={plan}
            onMove={(updateContentType) => startMove(plan, updateContentType)}
            onCancel={() => setPlan(null)}
          />
        )}
        {untyping && (
          <UntypeDialog
            present={flags[untyping.path]}
            onAnswer={(mode) => answerUntyping(untyping, mode)}
            onCancel={() => setUntyping(null)}
          />
        )}
        {loss && (
          <ConfirmDialog
            open
            title={t('folderTree.retypeTitle')}
            description={retypeText(t, flags[loss.path], loss.newType)}
            confirmLabel={t('folderTree.retypeChange', { type: CONTENT_TYPE_NAMES[loss.newType] })}
            onConfirm={() => {
              setLoss(null);
              loss.retype();
            }}
            onCancel={() => setLoss(null)}
          />
        )}
      </>
    ),
  };
}

function retypeText(t: Translate, present: FolderFlags | undefined, newType: ContentTypeGroup): string {
  const types = { from: contentTypeLabel(present), to: CONTENT_TYPE_NAMES[newType] };
  return `${t('folderTree.retypeBody', types)}\n\n${t('folderTree.retypeLosesMarks')}`;
}

function UntypeDialog({
  present,
  onAnswer,
  onCancel,
}: {
  present: FolderFlags | undefined;
  onAnswer: (mode: RetypeMode) => void;
  onCancel: () => void;
}): ReactNode {
  const { t } = useTranslation('workspace');
  return (
    <Dialog
      open
      alert
      closeButton={false}
      onClose={onCancel}
      title={t('folderTree.retypeTitle')}
      description={retypeText(t, present, 'default')}
    >
      <DialogFooter>
        <Button onClick={onCancel}>{t('common:button.cancel')}</Button>
        <Button onClick={() => onAnswer('root-only')}>{t('folderTree.retypeKeepChildren')}</Button>
        <Button variant="primary" onClick={() => onAnswer('recursive')}>
          {t('folderTree.retypeClearAll')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
