import i18next from 'i18next';
import { agencyKey, TRACKED_AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { credentialsToSend, hasAgencyCredentials } from '../../lib/agencies/credentials';
import { allAiBlocked, refusesAiWork } from '../../lib/agencies/schedule-rules';
import { sendableFilesFor, unsubmittedFilesFor, withoutSubmittedClips } from '../../lib/agencies/unsubmitted';
import { filesAsStored, haveAllLeft } from '../../lib/files/files-as-stored';
import type { JobPostResult, RunOptions } from '../../lib/jobs/jobs';
import { canUseCredentials } from '../../lib/settings/credentials';
import type { FreshSettings } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import {
  type AllAgencySubmitResult,
  describeAllAgencySubmitOutcome,
  type SkipReason,
} from '../tasks/agency/run-messages';
import { logStep } from '../tasks/task-store';
import { bulkSubmit } from './bulk-progress';
import { agencyGate, audioGate, copiesGate, leaveOutAiBlocked, SKIPPED, videoDurationGate } from './gates';
import { buildAcrossFoldersJob, postJob, shouldOpenProcessingPanel } from './job-request';
import { runLocked } from './run-lock';
import { readSubmitSettings, runOptionsOf } from './run-options';

/* One press for Adobe, Shutterstock and Getty ("ASG"): each question is asked once, and one toast tells the end. */

interface AsgRequest {
  files: readonly EnrichedFile[];
  /** The files are AI-generated as a whole, or that is not known yet. */
  aiBlocked: boolean;
  /** Over what the settings say. */
  options?: RunOptions;
}

interface AsgTarget {
  agency: TrackedAgency;
  files: readonly EnrichedFile[];
}

export interface AsgPlan {
  targets: AsgTarget[];
  skipped: AllAgencySubmitResult['skipped'];
}

/** The message of a question that was cancelled. It would be wrong beside the one of the next press. */
const CANCELLED = 'asg-cancelled';

/** Tells whether there is new work to look at. */
export async function submitToAll(pressed: AsgRequest): Promise<boolean> {
  const hasWork = await runLocked('asg', async () => {
    const before = await readSubmitSettings();
    if (!before) return false;
    const agencies = resolveAsgTargets(pressed, before).targets.map(({ agency }) => agency);
    const files = withoutSubmittedClips(pressed.files, agencies);
    const request = { ...pressed, files: await filesAsStored(files, { toSubmit: true }) };
    if (haveAllLeft(files, request.files)) return false;
    const plan = resolveAsgTargets(request, before);
    if (plan.targets.length === 0) return tellNothingSent(plan, 'every agency skipped');
    for (const { agency } of plan.targets)
      leaveOutAiBlocked(unsubmittedFilesFor(request.files, agency), agency);

    const checked = await passGates(plan);
    // The questions may have stood open for long.
    const now = checked && (await readSubmitSettings());
    if (!checked || !now) return false;
    const final = skipping(checked, 'disabled', ({ agency }) => now.switches[agencyKey(agency)] === false);
    if (final.targets.length === 0) return tellNothingSent(final, 'all targets removed by pre-flight');
    const credentials = final.targets.flatMap(({ agency }) => credentialsToSend(agency, now.settings));
    if (!(await canUseCredentials(credentials))) return false;
    return dispatch(final, { ...runOptionsOf(now.settings), ...request.options });
  });
  return Boolean(hasWork);
}

export function resolveAsgTargets(request: AsgRequest, setup: FreshSettings): AsgPlan {
  const plan: AsgPlan = { targets: [], skipped: [] };
  for (const agency of TRACKED_AGENCIES) {
    const reason = asgSkipReason(agency, request, setup);
    if (reason) plan.skipped.push({ agency, reason });
    else plan.targets.push({ agency, files: sendableFilesFor(request.files, agency) });
  }
  return plan;
}

/** A file counts once, to however many agencies it goes. */
export const countAsgUnion = ({ targets }: AsgPlan) => unionOf(targets).length;

function classifyAsgResults(
  { targets, skipped }: AsgPlan,
  results: readonly JobPostResult[],
): AllAgencySubmitResult {
  const outcome: AllAgencySubmitResult = {
    succeeded: [],
    partlyCovered: [],
    nothingNew: [],
    failed: [],
    skipped,
  };
  for (const [at, { agency }] of targets.entries()) {
    const result = results[at];
    if (!result || !('jobId' in result)) outcome.failed.push(agency);
    else if (result.coverage?.queued === 0) outcome.nothingNew.push(agency);
    else {
      outcome.succeeded.push(agency);
      const { alreadyInFlight = 0, scheduledSkipped = 0, requested = 0 } = result.coverage ?? {};
      const covered = alreadyInFlight + scheduledSkipped;
      if (covered > 0) outcome.partlyCovered.push({ agency, covered, requested });
    }
  }
  return outcome;
}

function asgSkipReason(
  agency: TrackedAgency,
  { files, aiBlocked }: AsgRequest,
  { settings, switches }: FreshSettings,
): SkipReason | null {
  const unsubmitted = unsubmittedFilesFor(files, agency);
  if (switches[agencyKey(agency)] === false) return 'disabled';
  if ((aiBlocked && refusesAiWork(agency)) || allAiBlocked(unsubmitted, agency)) return 'ai-blocked';
  if (!hasAgencyCredentials(agency, settings)) return 'no-credentials';
  return unsubmitted.length === 0 ? 'no-eligible-files' : null;
}

/** Null once a question is cancelled. */
async function passGates(asked: AsgPlan): Promise<AsgPlan | null> {
  const apart = await copiesGate(asked.targets);
  if (!apart) return null;
  const { targets, skipped } = skipping(
    { ...asked, targets: apart },
    'no-eligible-files',
    ({ files }) => files.length === 0,
  );
  const [first] = targets;
  if (!first) return { targets, skipped };
  const inTime = await videoDurationGate(first.agency, unionOf(targets));
  const silent = inTime && (await audioGate(inTime));
  if (!silent) return null;
  const passed = new Set(silent);
  const plan: AsgPlan = { targets: [], skipped: [...skipped] };
  for (const [at, { agency, files }] of targets.entries()) {
    const kept = await agencyGate(
      agency,
      files.filter((file) => passed.has(file)),
      { othersGoOn: plan.targets.length > 0 || at < targets.length - 1 },
    );
    if (!kept) {
      // The question was about one agency, and the others get nothing either.
      notify.info(i18next.t('operate:submit.asgNothingSent'), { id: CANCELLED });
      return null;
    }
    if (kept.length > 0) plan.targets.push({ agency, files: kept });
    else plan.skipped.push({ agency, reason: kept === SKIPPED ? 'cancelled' : 'no-eligible-files' });
  }
  return plan;
}

async function dispatch(plan: AsgPlan, options: RunOptions): Promise<boolean> {
  notify.dismiss(CANCELLED);
  const agencies = plan.targets.map(({ agency }) => agency);
  const posts = plan.targets.map(({ agency, files }) =>
    postJob(buildAcrossFoldersJob(agency, files, options)),
  );
  const total = plan.targets.reduce((sum, { files }) => sum + files.length, 0);
  const what = `${posts.length} executor(s) across ${agencies.length} agency(ies), ${total} files`;
  logStep(`useAsgSubmit: dispatching ${what}`, 'jobs');
  const results = await bulkSubmit.submitMultiWithProgress(agencies, total, posts);
  tellOutcome(classifyAsgResults(plan, results));
  return results.some(shouldOpenProcessingPanel);
}

function tellNothingSent(plan: AsgPlan, why: string): false {
  logStep(`useAsgSubmit: ${why} — nothing dispatched`, 'jobs');
  tellOutcome(classifyAsgResults(plan, []));
  return false;
}

function tellOutcome(outcome: AllAgencySubmitResult): void {
  const { severity, message, sticky } = describeAllAgencySubmitOutcome(outcome, i18next.t);
  notify[severity](message, sticky ? { duration: Number.POSITIVE_INFINITY } : undefined);
}

function skipping(
  { targets, skipped }: AsgPlan,
  reason: SkipReason,
  fits: (target: AsgTarget) => boolean,
): AsgPlan {
  return {
    targets: targets.filter((target) => !fits(target)),
    skipped: [...skipped, ...targets.filter(fits).map(({ agency }) => ({ agency, reason }))],
  };
}

const unionOf = (targets: readonly AsgTarget[]) => [...new Set(targets.flatMap(({ files }) => files))];
