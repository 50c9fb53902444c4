import { useTranslation } from 'react-i18next';
import {
  AGENCIES,
  type AgencyId,
  agencyKey,
  isTrackedAgency,
  TRACKED_AGENCIES,
  type TrackedAgency,
  UNTRACKED_AGENCIES,
  type UntrackedAgency,
} from '../../../../common/agencies/agencies';
import { agencyWord } from '../../../lib/agencies/agency-names';
import { useAgencyEnabled } from '../../../lib/settings/settings';
import { type UploadApplyRun, useUploadApplyRun } from '../../../processing/runs/untracked/upload-apply';
import { UNTRACKED_RUNS } from '../../../processing/runs/use-delivery-runs';
import { useSubmitLocks } from '../../../processing/submit/run-lock';
import type { TaskView } from '../../../processing/tasks/task-views';
import { type AgencyOffer, useAgencyOffer } from '../../submit/submit-source';
import type { GridFile } from '../../workspace/lists/grid-file';
import { handleAgencyTap } from '../agency-tap';
import { flyTilesToProcessing } from '../fly-tiles';
import { useUploadInputs } from '../in-scope';
import { taskStatusOf, untrackedRunStatus } from './action-status';
import { buildAgencyWheelSlots, type SlotInput, type WheelSlot } from './wheel-slots';

export interface AgencyRun extends UploadApplyRun {
  agency: UntrackedAgency;
}

const CONFIGS = UNTRACKED_AGENCIES.map((agency) => UNTRACKED_RUNS[agency]);

/** One for each untracked agency that the page can follow. */
export function useUntrackedRuns(listed: readonly GridFile[]): AgencyRun[] {
  const inputs = useUploadInputs(listed);
  // biome-ignore lint/correctness/useHookAtTopLevel: the table never changes, so the hooks keep their order.
  return CONFIGS.map((config) => ({ ...useUploadApplyRun(inputs, config), agency: config.agency }));
}

export function useAgencySlots(
  tasks: readonly TaskView[],
  runs: readonly AgencyRun[],
  listed: readonly GridFile[],
): { slots: WheelSlot[]; submitSlot: (key: AgencyId) => void } {
  const { t } = useTranslation('workspace');
  const switches = useAgencyEnabled();
  const locks = useSubmitLocks();
  const offers: Record<TrackedAgency, AgencyOffer> = {
    adobe: useAgencyOffer('adobe', listed),
    shutterstock: useAgencyOffer('shutterstock', listed),
    getty: useAgencyOffer('getty', listed),
  };

  const tracked = (key: TrackedAgency): SlotInput => ({
    key,
    actionLabel: t('mobile.selector.submitTo', { agency: agencyWord(key, t) }),
    target: offers[key].count,
    selectedCount: offers[key].selectedCount,
    off: !switches[agencyKey(key)],
    aiFolder: offers[key].isBlocked,
    busy: locks[key],
    status: taskStatusOf(tasks, key),
  });
  const uploadLabel = ({ agency }: AgencyRun) =>
    t('operate:uploadApply.mobileUploadAndApply', { agency: AGENCIES[agency].name });
  const untracked = (run: AgencyRun): SlotInput => ({
    key: run.agency,
    actionLabel: uploadLabel(run),
    accessibleName: uploadLabel(run) + run.mobileSuffix,
    target: run.canUpload || run.spansFolders ? run.targets.length : 0,
    selectedCount: run.selectedCount,
    spansFolders: run.spansFolders,
    busy: run.running,
    status: untrackedRunStatus(run.running, run.summary?.tone),
    detail: run.progress,
    summary: run.summary,
  });

  return {
    slots: buildAgencyWheelSlots([...TRACKED_AGENCIES.map(tracked), ...runs.map(untracked)]),
    submitSlot(key) {
      if (isTrackedAgency(key)) void handleAgencyTap(key, flyTilesToProcessing);
      else runs.find(({ agency }) => agency === key)?.uploadAndApply();
    },
  };
}
