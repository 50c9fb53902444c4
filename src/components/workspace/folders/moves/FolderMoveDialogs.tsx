import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { Progress } from '../../../ui/display';
import { Spinner } from '../../../ui/spinner';
import type { FolderDivergence, FolderMove } from './folder-move';

/** What the user sees while a folder moves, and when the move went wrong half-way. */
export function FolderMoveDialogs({ folderMove }: { folderMove: FolderMove }): ReactElement {
  const { movingFolder, moveProgress, cancelMove, divergence, dismissDivergence } = folderMove;
  return (
    <>
      {movingFolder && <MovingFolderDialog progress={moveProgress} onStopWaiting={cancelMove} />}
      {divergence && <MoveRepairDialog divergence={divergence} onAcknowledge={dismissDivergence} />}
    </>
  );
}

const stayOpen = () => {};

function MovingFolderDialog(props: { progress: number | null; onStopWaiting: () => void }): ReactElement {
  const { progress, onStopWaiting } = props;
  const { t } = useTranslation('workspace');
  const title = t('folderTree.movingTitle');
  return (
    <Dialog
      open
      dismissible={false}
      closeButton={false}
      onClose={stayOpen}
      title={
        <span className="flex items-center gap-2">
          <Spinner />
          {title}
        </span>
      }
      description={t('folderTree.movingDescription')}
    >
      <DialogBody className="flex items-center gap-3">
        <Progress value={progress} label={title} className="flex-1" />
        {progress !== null && <span className="tabular-nums">{Math.round(progress * 100)}%</span>}
      </DialogBody>
      <DialogFooter>
        <Button onClick={onStopWaiting}>{t('folderTree.movingStopWaiting')}</Button>
      </DialogFooter>
    </Dialog>
  );
}

interface MoveRepairDialogProps {
  divergence: FolderDivergence;
  onAcknowledge: () => void;
}

function MoveRepairDialog({ divergence, onAcknowledge }: MoveRepairDialogProps): ReactElement {
  const { source, destination, message } = divergence;
  const { t } = useTranslation('workspace');
  return (
    <Dialog
      open
      alert
      dismissible={false}
      closeButton={false}
      onClose={stayOpen}
      title={t('folderTree.divergedTitle')}
      description={t('folderTree.divergedBody')}
    >
      <DialogBody className="flex flex-col gap-3 select-text">
        <Place label={t('folderTree.divergedFilesPath')} path={destination} />
        <Place label={t('folderTree.divergedDbPath')} path={source} />
        {message && <p className="break-words text-muted-foreground">{message}</p>}
      </DialogBody>
      <DialogFooter>
        <Button variant="primary" onClick={onAcknowledge}>
          {t('folderTree.divergedAcknowledge')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}

function Place({ label, path }: { label: string; path: string }): ReactElement {
  return (
    <div>
      <div className="text-sm text-muted-foreground">{label}</div>
      <div className="break-all font-mono">{path}</div>
    </div>
  );
}
