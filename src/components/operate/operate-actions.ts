import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { TRACKED_AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import { TASK_TYPES } from '../../../common/jobs/jobs';
import { deleteHistoryRows, historyKey } from '../../lib/jobs/history';
import { stopAllJobs } from '../../lib/jobs/jobs';
import { useSettings } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import { runOptionsOf } from '../../processing/submit/post-job';
import { outcomeCounts, useRunOutcomes } from '../../processing/tasks/agency/run-outcomes';
import { stopTask } from '../../processing/tasks/stopping';
import type { ProcessingTask } from '../../processing/tasks/task';
import { logStep } from '../../processing/tasks/task-store';
import { AGENCY_LABEL_KEYS, type TaskView, viewOf } from '../../processing/tasks/task-views';
import { usePipelineStates } from '../../processing/tasks/use-tasks';
import { enqueueTask } from '../workspace/state/work';
import { openAgencyHistory, operate } from './operate-state';

const STOP_TIMEOUT_MS = 10_000;

/** The page's tasks and the server's jobs are stopped side by side, so a failure of one holds no other back. */
export async function handleStopAll(): Promise<void> {
  logStep('handleStopAll: stopping all tasks + coordinator jobs', 'stop-all');
  const failureOf = (name: string, stop: Promise<void>) =>
    stop.then(
      () => [],
      (error) => [`${name} (${(error instanceof Error && error.message) || 'failed'})`],
    );
  const timeout = new Promise<void>((_, reject) =>
    setTimeout(reject, STOP_TIMEOUT_MS, new Error('timed out')),
  );
  const failures = await Promise.all([
    ...TASK_TYPES.map((type) => failureOf(type, Promise.race([stopTask(type), timeout]))),
    failureOf('jobs/stop-all', stopAllJobs()),
  ]);
  if (failures.flat().length > 0) notify.error(`Stop failed: ${failures.flat().join(', ')}`);
}

export type RequestResubmit = (
  agency: TrackedAgency,
  folder: string,
  files: readonly string[] | undefined,
  historyIds: readonly string[],
) => void;

/** Asks, and sends again what an earlier run left undone. */
export function useRequestResubmit(navigateToFolder: (folder: string) => void): RequestResubmit {
  const { t } = useTranslation('operate');
  const { settings } = useSettings();
  const queryClient = useQueryClient();
  return (agency, folder, files, historyIds) => {
    if (!files?.length) {
      operate.set({
        confirm: { title: t('resubmitNoList.title'), acknowledgeBody: t('resubmitNoList.body') },
      });
      return;
    }
    // The old rows are the only list of these files until a new run has gone through them and written its own.
    const onEnded = ({ status, runCounts }: ProcessingTask) => {
      if (status !== 'done' && !(status === 'error' && runCounts)) return;
      void deleteHistoryRows(historyIds).then(() =>
        queryClient.invalidateQueries({ queryKey: historyKey(agency) }),
      );
    };
    const onConfirm = () => {
      navigateToFolder(folder);
      enqueueTask(agency, folder, { files, onEnded, ...runOptionsOf(settings) });
    };
    const title = `Re-submit ${files.length} file(s) to ${t(AGENCY_LABEL_KEYS[agency])}?`;
    operate.set({ confirm: { title, onConfirm } });
  };
}

/** Tells once of every run in which files failed. */
export function useRunFailedToasts(views: readonly TaskView[]): void {
  const { t } = useTranslation('operate');
  const outcomes = useRunOutcomes(views);
  const pipelines = usePipelineStates();
  const told = useRef<Partial<Record<TrackedAgency, string>>>({});
  useEffect(() => {
    for (const agency of TRACKED_AGENCIES) {
      const { status, runId } = viewOf(views, agency) ?? {};
      const {
        submitted = 0,
        failed = 0,
        totalFiles,
      } = outcomeCounts(outcomes[agency], pipelines[agency].summary) ?? {};
      const key = `${runId}:${status}:${submitted}/${failed}`;
      if ((status !== 'done' && status !== 'error') || failed === 0 || told.current[agency] === key) continue;
      told.current[agency] = key;
      const values = {
        agency: t(AGENCY_LABEL_KEYS[agency]),
        failed,
        total: totalFiles || submitted + failed,
      };
      notify.error(t('submit.runFailed', values), {
        action: { label: t('submit.viewDetails'), onClick: () => openAgencyHistory(agency) },
      });
    }
  }, [views, outcomes, pipelines, t]);
}
