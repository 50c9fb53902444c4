/* Reads an agency's verdict lists when its profile is free. Each run tells its start, its pages and one ending. */
import { AGENCIES, type TrackedAgency } from '../../../../common/agencies/agencies';
import type {
  ApprovalCheckEvent,
  ApprovalCheckRequest,
  PageRange,
  Verdict,
} from '../../../../common/agencies/approvals';
import type { BrowserLockFlow } from '../../../../common/agencies/browser';
import { errorText } from '../../../lib/error-text';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import { markReportStale } from '../../../services/reports/daily-report';
import { announceApprovals } from '../../../services/status-controller';
import { dedupedFlow, flowKey, withProfileLock } from '../../browser/profile-lock';
import { PROFILE_DIRS } from '../../browser/profiles';
import { inProfileFlow } from '../../core/account';
import type { CheckRun, VerdictReaders } from '../../core/verdict-readers';
import { getPageRange } from './page-range';

export interface ApprovalRun {
  agency: TrackedAgency;
  readers: VerdictReaders;
  signal: AbortSignal;
  publish(event: ApprovalCheckEvent): void;
}

type Totals = Partial<Record<Verdict, number>>;

/** Both lists. Never fails: a failure is its last event. */
export function checkApproval(run: ApprovalRun, { maxPages, pages }: ApprovalCheckRequest): Promise<void> {
  const { agency, readers, signal, publish } = run;
  const flow = 'approval-check';
  return tellEnding(run, () =>
    inProfileFlow({ agency, flow }, async () => {
      publish({ type: 'check:start', agency: AGENCIES[agency].stamp });
      // The wait for the profile may have been long.
      if (signal.aborted) return {};
      const range = maxPages ? { startPage: 1, endPage: maxPages } : getPageRange();
      return readers.check({ ...checkRunOf(run, flow, range), pages });
    }),
  );
}

/** One list over a range of pages. Never fails either. */
export function fetchApproval(run: ApprovalRun, verdict: Verdict, range = getPageRange()): Promise<void> {
  const { agency, readers, signal, publish } = run;
  const flow = 'approval-fetch-live';
  const profile = PROFILE_DIRS[agency];
  const name = `${flow}|${verdict}|${range.startPage}-${range.endPage}`;
  debugLog('approval', `${agency}: ${verdict}, pages ${range.startPage}-${range.endPage}`);
  publish({ type: 'check:start', agency: AGENCIES[agency].stamp });
  const read = async (): Promise<Totals> =>
    signal.aborted ? {} : { [verdict]: await readers.fetchList?.(verdict, checkRunOf(run, flow, range)) };
  return tellEnding(run, () =>
    dedupedFlow(flowKey(profile, name), () => withProfileLock(profile, read, { agency, flow })),
  );
}

function checkRunOf(
  { agency, signal, publish }: ApprovalRun,
  flow: BrowserLockFlow,
  range: PageRange,
): CheckRun {
  return {
    ...range,
    flow,
    signal,
    onPage: (progress) => publish({ ...progress, type: 'check:page', agency: AGENCIES[agency].stamp }),
  };
}

/** However the run ended: some lists are stored in silence, and others count every new id for today. */
function publishVerdicts(agency: TrackedAgency): void {
  markReportStale();
  announceApprovals(agency);
}

async function tellEnding({ agency, readers, signal, publish }: ApprovalRun, read: () => Promise<Totals>) {
  const stamp = AGENCIES[agency].stamp;
  try {
    const { approved = 0, rejected = 0 } = await read().finally(() => publishVerdicts(agency));
    debugLog('approval', `${agency}: done, ${approved} approved, ${rejected} rejected`);
    publish({ type: 'check:done', agency: stamp, totalApproved: approved, totalRejected: rejected });
  } catch (failure) {
    if (signal.aborted) return;
    const error = errorText(failure);
    const page = readers.throttledPage?.(failure);
    debugError('approval', `${agency}: ${error}`);
    publish({ type: 'check:error', agency: stamp, error, ...(page && { code: 'throttled', page }) });
  }
}
