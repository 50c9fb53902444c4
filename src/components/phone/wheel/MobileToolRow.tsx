import { Ellipsis, FileSpreadsheet, NotebookText, Pencil, Server, Sparkles } from 'lucide-react';
import { memo, type ReactElement, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES } from '../../../../common/agencies/agencies';
import { useFtpDestinations } from '../../../lib/agencies/deliveries/destinations';
import { countFilesToDescribe } from '../../../lib/agencies/work-scope';
import { readStored, usePersistedChoice, writeStored } from '../../../lib/shell/page-storage';
import { useIsAnyFtpRunning } from '../../../processing/runs/destinations/use-destination-run';
import { useTaskViews } from '../../../processing/tasks/use-tasks';
import { generateFiles, generateIncomplete } from '../../ai/entry-points';
import { UntrackedUploadConfirmDialog } from '../../deliveries/untracked/UntrackedUploadConfirmDialog';
import { DialogBody } from '../../ui/dialog';
import type { GridFile } from '../../workspace/lists/grid-file';
import { screen } from '../../workspace/state/screen-state';
import { clearSelection, select, useSelectedFiles, useTargetFiles } from '../../workspace/state/selection';
import { sortByProcess } from '../../workspace/state/work';
import { flyTilesToProcessing } from '../fly-tiles';
import { hiddenAmong } from '../in-scope';
import { type Overlay, phone, showOverlay, usePhone } from '../phone-state';
import { Sheet } from '../sheets/Sheet';
import { AgencyWheel } from './AgencyWheel';
import { type ActionStatus, taskStatusOf } from './action-status';
import { type AgencyRun, useAgencySlots, useUntrackedRuns } from './agency-slots';
import { MobileActionButton } from './MobileActionButton';
import { initialWheelIndex } from './wheel-slots';

const AGENCY_KEY = 'mobile_selected_agency';
/** Who double-taps "AI" means it once. */
const REST_MS = 2000;

/** The bottom bar of a folder. */
export const MobileToolRow = memo(function MobileToolRow({
  listed,
}: {
  listed: readonly GridFile[];
}): ReactElement {
  const { t } = useTranslation('workspace');
  const tasks = useTaskViews();
  const runs = useUntrackedRuns(listed);
  const { slots, submitSlot } = useAgencySlots(tasks, runs, listed);
  const [chosen, setChosen] = useState<number>();
  const [swipeLearned, setSwipeLearned] = usePersistedChoice('mobile_agency_swipe_learned', ['0', '1'], '0');
  const [isMoreOpen, setMoreOpen] = useState(false);
  const { destinations } = useFtpDestinations();
  const ftpStatus = useIsAnyFtpRunning(destinations) ? 'running' : 'idle';

  return (
    <>
      <AgencyWheel
        slots={slots}
        index={chosen ?? initialWheelIndex(slots, readStored(AGENCY_KEY))}
        swipeHintVisible={swipeLearned !== '1'}
        onSubmit={submitSlot}
        onSelect={(index, bySwipe) => {
          setChosen(index);
          writeStored(AGENCY_KEY, slots[index]?.key ?? '');
          if (bySwipe) setSwipeLearned('1');
        }}
      />
      <MobileActionButton
        square
        icon={NotebookText}
        label={t('mobile.data')}
        onClick={() => showOverlay('hints')}
      />
      <AiButton listed={listed} status={taskStatusOf(tasks, 'ai')} />
      <MobileActionButton
        square
        allowClickWhileRunning
        icon={Ellipsis}
        label={t('mobile.more')}
        status={ftpStatus}
        onClick={() => setMoreOpen(true)}
      />
      {isMoreOpen && (
        <MobileMoreSheet
          runs={runs}
          ftpCount={destinations.length}
          ftpStatus={ftpStatus}
          onClose={() => setMoreOpen(false)}
        />
      )}
      {runs.map(
        ({ agency, confirm, confirmUpload, closeConfirm }) =>
          confirm && (
            <UntrackedUploadConfirmDialog
              key={agency}
              agency={agency}
              files={confirm.files}
              note={hiddenAmong(confirm.files)}
              onConfirm={confirmUpload}
              onCancel={closeConfirm}
            />
          ),
      )}
    </>
  );
});

/** Describes the selection, or else whatever is incomplete. */
function AiButton({ listed, status }: { listed: readonly GridFile[]; status: ActionStatus }): ReactElement {
  const selected = useSelectedFiles();
  const inScope = useTargetFiles();
  const hasSelection = selected.length > 0;
  const count = useMemo(() => countFilesToDescribe(selected, listed), [selected, listed]);
  // After a tap that ended a selection, a second one would describe the whole folder. A model may load for minutes.
  const isResting = usePhone('aiStarts') > 0;
  const describe = () => {
    if (hasSelection) return generateFiles(selected, { onBeforeEnqueue: sortByProcess });
    return generateIncomplete(listed, {
      onBeforeEnqueue(paths) {
        sortByProcess();
        flyTilesToProcessing(paths);
      },
    });
  };
  const run = async () => {
    const rest = () => setTimeout(countAiStarts, REST_MS, -1);
    countAiStarts(1);
    if (!hasSelection) rest();
    flyTilesToProcessing(inScope.map(({ path }) => path));
    const giveBack = endSelection();
    try {
      const queued = await describe();
      if (count > 0 && queued.length === 0) giveBack();
    } finally {
      if (hasSelection) rest();
    }
  };
  return (
    <MobileActionButton
      square
      allowClickWhileRunning
      icon={Sparkles}
      label={hasSelection || count > 0 ? `AI (${count})` : 'AI'}
      status={status}
      disabled={!hasSelection && isResting}
      onClick={() => void run()}
    />
  );
}

function countAiStarts(change: 1 | -1): void {
  phone.set({ aiStarts: phone.get().aiStarts + change });
}

/** Returns what selects the same files again, unless their user has gone on to others. */
function endSelection(): () => void {
  const { selectedFolder, selection, chosenNumbers } = screen.get();
  clearSelection();
  return () => {
    const now = screen.get();
    const isEditingTapped = phone.get().overlay === 'properties';
    if (now.selectedFolder !== selectedFolder || now.selection.size > 0 || isEditingTapped) return;
    select(selection, chosenNumbers);
  };
}

interface MobileMoreSheetProps {
  runs: readonly AgencyRun[];
  ftpCount: number;
  ftpStatus: ActionStatus;
  onClose: () => void;
}

function MobileMoreSheet({ runs, ftpCount, ftpStatus, onClose }: MobileMoreSheetProps): ReactElement {
  const { t } = useTranslation('workspace');
  const hasFiles = useTargetFiles().length > 0;
  const opener = (overlay: Overlay) => () => {
    onClose();
    showOverlay(overlay);
  };
  return (
    <Sheet title={t('mobile.more')} onClose={onClose}>
      <DialogBody className="grid grid-cols-2 gap-2">
        <MobileActionButton
          icon={Pencil}
          label={t('mobile.edit')}
          disabled={!hasFiles}
          onClick={opener('properties')}
        />
        {runs
          .filter(({ agency }) => agency !== 'pond5')
          .map((run) => (
            <MobileActionButton
              key={run.agency}
              icon={FileSpreadsheet}
              label={t('operate:uploadApply.mobileApplyCsv', { agency: AGENCIES[run.agency].name })}
              status={run.running ? 'running' : 'idle'}
              detail={run.progress}
              disabled={!run.canRun}
              onClick={run.applyCsv}
            />
          ))}
        {ftpCount > 0 && (
          <MobileActionButton
            allowClickWhileRunning
            icon={Server}
            label={t('operate:ftpDestinations.mobile.button', { n: ftpCount })}
            status={ftpStatus}
            onClick={opener('ftp')}
          />
        )}
      </DialogBody>
    </Sheet>
  );
}
