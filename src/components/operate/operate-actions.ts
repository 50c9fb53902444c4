import { useQueryClient } from '@tanstack/react-query';
import i18next from 'i18next';
import { useCallback, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { TRACKED_AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import { groupBy } from '../../../common/group-by';
import { TASK_TYPES } from '../../../common/jobs/jobs';
import { within } from '../../../common/within';
import { AGENCY_LABEL_KEYS } from '../../lib/agencies/agency-names';
import { hasAgencyCredentials } from '../../lib/agencies/credentials';
import { msReportQuery } from '../../lib/agencies/ms-report';
import { refusesAiWork } from '../../lib/agencies/schedule-rules';
import { sendableFilesFor } from '../../lib/agencies/unsubmitted';
import { describeServerError } from '../../lib/client/api';
import { filesAsStored, haveAllLeft } from '../../lib/files/files-as-stored';
import { hasNormalizedPath, parentFolderOf, toNormalizedPathSet } from '../../lib/files/paths';
import { fetchRecords } from '../../lib/files/records';
import { dropTakenUpFiles, fetchSubmissionHistory, historyKey } from '../../lib/jobs/history';
import { stopAllJobs } from '../../lib/jobs/jobs';
import { checkExistence } from '../../lib/search/lookups';
import { notify } from '../../lib/shell/toast';
import { stopDeliveryRuns } from '../../processing/runs/use-delivery-runs';
import { leaveOutAiBlocked } from '../../processing/submit/gates';
import { prepareSubmit, readSubmitSettings } from '../../processing/submit/run-options';
import { agencyDisplayName } from '../../processing/tasks/agency/run-messages';
import { outcomeCounts, useRunOutcomes } from '../../processing/tasks/agency/run-outcomes';
import { stopTask } from '../../processing/tasks/stopping';
import { fullPathsOf, isFinished, type ProcessingTask } from '../../processing/tasks/task';
import { logStep } from '../../processing/tasks/task-store';
import { type TaskView, viewOf } from '../../processing/tasks/task-views';
import { usePipelineStates } from '../../processing/tasks/use-tasks';
import { filesInView, handleTavikSubmit } from '../submit/entry-points';
import { enqueueTask } from '../workspace/state/work';
import { openAgencyHistory, operate } from './operate-state';

const STOP_TIMEOUT_MS = 10_000;

/**
 * The page's tasks and the server's jobs are stopped side by side, so a failure of one holds no other back. Uploads tell
 * on their own cards how their stop goes.
 */
export async function handleStopAll(): Promise<void> {
  logStep('handleStopAll: stopping all tasks + coordinator jobs', 'stop-all');
  stopDeliveryRuns();
  const failureOf = (name: string, stop: Promise<void>) =>
    stop.then(
      () => [],
      (error) => [`${name} (${(error instanceof Error && error.message) || 'failed'})`],
    );
  const inTime = async (stop: Promise<void>) => {
    if ((await within(STOP_TIMEOUT_MS, stop)).outcome === 'timeout') throw new Error('timed out');
  };
  const failures = await Promise.all([
    ...TASK_TYPES.map((type) => failureOf(type, inTime(stopTask(type)))),
    failureOf('jobs/stop-all', stopAllJobs()),
  ]);
  if (failures.flat().length > 0) notify.error(`Stop failed: ${failures.flat().join(', ')}`);
}

/** Whether the question may be asked; if not, the user is told why. `name` is the agency's as the button spells it. */
export async function canAskToSubmit(agency: TrackedAgency, name: string): Promise<boolean> {
  // The question tells whether Auto Submit is off, and must not be wrong about it.
  const fresh = await readSubmitSettings();
  if (!fresh) return false;
  if (hasAgencyCredentials(agency, fresh.settings)) return true;
  notify.error(i18next.t('operate:submit.missingCredentials', { agency: name }));
  return false;
}

/** Asks whether to submit the selection, or else what is in view. */
export async function requestAgencySubmit(agency: TrackedAgency, name: string): Promise<void> {
  const pressed = filesInView();
  if (!(await canAskToSubmit(agency, name))) return;
  const stored = await filesAsStored(pressed.files);
  if (haveAllLeft(pressed.files, stored)) return;
  const files = sendableFilesFor(stored, agency);
  if (files.length === 0) return notify.info(i18next.t('workspace:mobile.selector.reason.nothingToSubmit'));
  const key =
    pressed.scope === 'selected' ? 'operate:submit.submitSelectedConfirm' : 'operate:submit.submitConfirm';
  operate.set({
    confirm: {
      title: i18next.t(key, { count: files.length, agency: agencyDisplayName(agency) }),
      override: { agency, files },
      onConfirm(pick) {
        if (agency === 'shutterstock') operate.set({ ssLimitedCount: 0 });
        void handleTavikSubmit(agency, { ...pressed, files: stored }, pick);
      },
    },
  });
}

/** Reads again what the end of a run changes: its agency's history and the weekly counts. */
export function useRunEnds(views: readonly TaskView[]): void {
  const queryClient = useQueryClient();
  const lastEnds = useRef<Partial<Record<TrackedAgency, string>>>({});
  useEffect(() => {
    for (const agency of TRACKED_AGENCIES) {
      const view = viewOf(views, agency);
      // With more in the queue, the next task is in front before this one was ever seen to be over.
      const key = view && `${view.id}:${isFinished(view)}`;
      const before = lastEnds.current[agency];
      lastEnds.current[agency] = key;
      if (key === before || !(before?.endsWith(':false') || key?.endsWith(':true'))) continue;
      const weekly = agency === 'shutterstock' ? ['shutter-quota'] : msReportQuery.queryKey;
      for (const queryKey of [historyKey(agency), weekly]) void queryClient.invalidateQueries({ queryKey });
    }
  }, [views, queryClient]);

  const { stage, summary } = usePipelineStates().shutterstock;
  useEffect(() => {
    if (stage === 'completed' && summary?.limited) operate.set({ ssLimitedCount: summary.limited });
  }, [stage, summary]);
}

type RequestResubmit = (
  agency: TrackedAgency,
  files: readonly string[] | undefined,
  historyIds: readonly string[],
) => void;

/** Asks, and sends again what an earlier run left undone. */
export function useRequestResubmit(navigateToFolder: (folder: string) => void): RequestResubmit {
  const { t } = useTranslation('operate');
  const queryClient = useQueryClient();
  return useCallback(
    (agency, shown, historyIds) => {
      if (!shown?.length) {
        operate.set({
          confirm: { title: t('resubmitNoList.title'), acknowledgeBody: t('resubmitNoList.body') },
        });
        return;
      }
      const onConfirm = async () => {
        const { folder, files } = await findUnsent(agency, historyIds);
        // Somebody else may have taken them up.
        if (files.length === 0) return queryClient.invalidateQueries({ queryKey: historyKey(agency) });
        const present = await leaveOutGone(fullPathsOf({ folder, files }));
        if (present.length === 0) return notify.warning(t('resubmitGone'));
        const allowed = await withoutAiWork(agency, present);
        const options = allowed.length > 0 && (await prepareSubmit(agency));
        if (!options) return;
        // The old rows are the only list of these files until the new run has written its own.
        const onEnded = ({ files, runCounts, pipelineOptions }: ProcessingTask) => {
          // Of a dry run in which some failed or were left out, nobody may have written down which.
          const haveArrived =
            pipelineOptions.dryRun && runCounts?.succeeded === files.length && runCounts.failed === 0;
          // Not those that have left the task while it waited.
          const uploaded = haveArrived ? files : [];
          void dropTakenUpFiles(historyIds, uploaded).then(() =>
            queryClient.invalidateQueries({ queryKey: historyKey(agency) }),
          );
        };
        navigateToFolder(folder);
        enqueueTask(agency, folder, { files: allowed, onEnded, ...options });
      };
      const title = `Re-submit ${shown.length} file(s) to ${t(AGENCY_LABEL_KEYS[agency])}?`;
      operate.set({ confirm: { title, onConfirm } });
    },
    [t, queryClient, navigateToFolder],
  );
}

/** What a run has left undone, by its paths of this moment: another photo may have got a name that was shown. */
async function findUnsent(
  agency: TrackedAgency,
  historyIds: readonly string[],
): Promise<Pick<ProcessingTask, 'folder' | 'files'>> {
  try {
    const runs = await fetchSubmissionHistory(agency);
    const run = runs.find(({ memberIds }) => memberIds.some((id) => historyIds.includes(id)));
    const { folderPath = '', failedFiles = [], deferredFiles = [] } = run ?? {};
    return { folder: folderPath, files: [...failedFiles, ...deferredFiles] };
  } catch (error) {
    notify.error(describeServerError(error, i18next.t));
    return { folder: '', files: [] };
  }
}

/** A run passes over files that are gone, and would end as done. Where nobody can tell, it has to find out itself. */
async function leaveOutGone(paths: readonly string[]): Promise<string[]> {
  const looks = groupBy(paths, parentFolderOf).map(async ([folder, files]) => {
    const { ok, body } = await checkExistence(folder, files);
    if (!ok || !body) return [];
    return body.folderExists ? body.missingFiles : files;
  });
  const gone = new Set((await Promise.all(looks.map((look) => look.catch(() => [])))).flat());
  return paths.filter((path) => !gone.has(path));
}

/** Files may have been marked as AI-generated since their first run. None when that cannot be found out. */
async function withoutAiWork(agency: TrackedAgency, paths: string[]): Promise<string[]> {
  if (!refusesAiWork(agency)) return paths;
  try {
    const records = await fetchRecords(paths, new AbortController().signal);
    const marked = toNormalizedPathSet(
      records.flatMap(({ path, metadata }) => (metadata.aiGenerated ? path : [])),
    );
    const known = paths.map((path) => ({ path, aiGenerated: hasNormalizedPath(marked, path) }));
    return leaveOutAiBlocked(known, agency).map(({ path }) => path);
  } catch (error) {
    notify.error(describeServerError(error, i18next.t));
    return [];
  }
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
      const key = `${outcomes[agency].failedRunIds?.join() || runId}:${failed}`;
      if ((status !== 'done' && status !== 'error') || failed === 0 || told.current[agency] === key) continue;
      told.current[agency] = key;
      const values = {
        agency: t(AGENCY_LABEL_KEYS[agency]),
        failed,
        total: totalFiles || submitted + failed,
      };
      notify.error(t('submit.runFailed', values), {
        isRecorded: outcomes[agency].counts !== undefined,
        action: { label: t('submit.viewDetails'), onClick: () => openAgencyHistory(agency) },
      });
    }
  }, [views, outcomes, pipelines, t]);
}
