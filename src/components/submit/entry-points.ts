import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile, FolderContents } from '../../../common/library/records';
import { sendableFilesFor } from '../../lib/agencies/unsubmitted';
import { getClientLogger } from '../../lib/client/client-log';
import { folderContentsKey } from '../../lib/client/queries';
import { pageQueryClient } from '../../lib/client/query-client';
import { numbersOf } from '../../lib/files/numbers';
import { areOlderThanLibrary } from '../../lib/folders/workspaces';
import { leaveOutAiBlocked } from '../../processing/submit/gates';
import { asSubmit, runLocked } from '../../processing/submit/run-lock';
import {
  prepareSubmit,
  readSubmitSettings,
  runOptionsOf,
  withContentTypeOverride,
} from '../../processing/submit/run-options';
import { type SubmitRequest, submitToAgency } from '../../processing/submit/submit-flow';
import { type AsgPlan, countAsgUnion, submitToAll } from '../../processing/submit/submit-to-all';
import { agencyDisplayName } from '../../processing/tasks/agency/run-messages';
import { folderPartOf } from '../../processing/tasks/task';
import { blockUnavailableFiles } from '../workspace/folders/source-guard';
import type { Wording } from '../workspace/state/question-types';
import { ask } from '../workspace/state/questions';
import { screen } from '../workspace/state/screen-state';
import { getFilesInView, getSelectedFiles } from '../workspace/state/selection';
import { enqueueTask, showOperate, sortByProcess } from '../workspace/state/work';

/* The ways in which the screen starts a submission. */

type SubmitScope = 'selected' | 'all';

export const scopeInView = (): SubmitScope => (getSelectedFiles().length > 0 ? 'selected' : 'all');

/** In the order in which they will be sent. */
export function filesOfScope(scope: SubmitScope): readonly EnrichedFile[] {
  if (scope === 'selected') return getSelectedFiles();
  const shown = getFilesInView();
  const { sortField, leftTab, selectedFolder } = screen.get();
  if (sortField !== 'process' || leftTab === 'search') return shown;
  // That order shifts with every file that is worked on; the listing's own does not.
  const places = new Map(listedIn(selectedFolder).map(({ path }, at) => [path, at]));
  return shown.toSorted((a, b) => (places.get(a.path) ?? 0) - (places.get(b.path) ?? 0));
}

/** All of the folder's files, whatever the filter hides. */
export function listedIn(folder: string | null): readonly EnrichedFile[] {
  return pageQueryClient()?.getQueryData<FolderContents>(folderContentsKey(folder))?.files ?? [];
}

/** What a press is for, whatever the screen shows by the time at which it is carried out. */
interface PressedFiles extends Pick<SubmitRequest, 'files' | 'folder'> {
  scope: SubmitScope;
}

export function filesInView(): PressedFiles {
  const { leftTab, selectedFolder } = screen.get();
  const scope = scopeInView();
  return { scope, files: filesOfScope(scope), folder: leftTab === 'search' ? null : selectedFolder };
}

/** What lacks metadata is described first; the rest leaves at once. */
export async function handleTavikSubmit(
  agency: TrackedAgency,
  { scope, files, folder }: PressedFiles,
  contentType?: string,
): Promise<void> {
  const count = sendableFilesFor(files, agency).length;
  const line = `handleTavikSubmit: agency=${agency} mode=${scope} count=${count} search=${folder === null}`;
  getClientLogger('ui').debug(line, { op: 'jobs' });
  await submitAndShow({ agency, files, folder, options: withContentTypeOverride({}, contentType) });
}

export async function submitAndShow(request: SubmitRequest): Promise<void> {
  if (blockUnavailableFiles(sendableFilesFor(request.files, request.agency))) return;
  if (await submitToAgency({ onAiFirst: sortByProcess, ...request })) showOperate();
}

/** `plan` is what the button counts. */
export async function submitInViewToAll(aiBlocked: boolean, plan: AsgPlan): Promise<void> {
  const scope = scopeInView();
  const files = filesOfScope(scope);
  const onConfirm = async () => {
    if (!blockUnavailableFiles(files) && (await submitToAll({ files, aiBlocked }))) showOperate();
  };
  // The press may have been meant for what was selected a moment ago.
  const mayBeForFewer = scope === 'all' && screen.get().hasChosen;
  const fresh = await runLocked('asg', readSubmitSettings);
  if (!fresh) return;
  const agency = plan.targets.map((target) => agencyDisplayName(target.agency)).join(', ');
  const notices: Wording[] = [];
  if (plan.targets.some((target) => areOlderThanLibrary(target.files)))
    notices.push({ key: 'operate:submit.maybeOnSale' });
  if (runOptionsOf(fresh.settings).dryRun)
    notices.push({ key: 'operate:autoSubmitOffNotice.head', values: { agency } });
  if (notices.length === 0 && !mayBeForFewer) return void onConfirm();
  ask({
    title: { key: 'operate:submit.submitConfirm', values: { count: countAsgUnion(plan), agency } },
    description: notices,
    confirm: { key: 'common:button.submit' },
    onConfirm,
  });
}

/** From the files' menu: as they are, without AI and without questions. */
export async function submitDirectly(agency: TrackedAgency, targets: readonly EnrichedFile[]): Promise<void> {
  const allowed = leaveOutAiBlocked(targets, agency);
  const files = allowed.map(({ path }) => path);
  const [first] = files;
  const options = first && (await asSubmit(prepareSubmit(agency)));
  if (!first || !options) return;
  enqueueTask(agency, folderPartOf(first), { files, numbers: numbersOf(allowed), ...options });
  showOperate();
}
