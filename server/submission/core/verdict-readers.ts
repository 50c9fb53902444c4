/* What an agency brings for learning its verdicts. The frames in `checks/verdicts/` hold its profile's lock. */
import type { GettyBatchPageCount, PageRange, Verdict } from '../../../common/agencies/approvals';
import type { BrowserLockFlow } from '../../../common/agencies/browser';
import type { StatusRefreshCounts } from '../../../common/agencies/status-refresh';

export interface VerdictReaders {
  /** "Check approval": stores what it reads page by page, and gives the totals to report. A stop is no failure. */
  check(run: CheckRun): Promise<Record<Verdict, number>>;
  /** The same for one list. Gives the number of new verdicts. */
  fetchList?(verdict: Verdict, run: CheckRun): Promise<number>;
  /** Which pages of the agency's batch list are worth a check. */
  batchOverview?(): Promise<GettyBatchPageCount | { signInError: string }>;
  /** For an agency whose rejected list names the uploads: ties these ids to the submitted files. */
  linkRejected?(mappings: readonly NamedFileId[]): void;
  /** The page that the agency refused, when this is the error of a rationed list. */
  throttledPage?(error: unknown): number | undefined;
  refresher: StatusRefresher;
}

export interface NamedFileId {
  fileId: string;
  originalName: string;
}

export interface CheckRun extends PageRange {
  flow: BrowserLockFlow;
  signal: AbortSignal;
  /** Of a batch list. All when there are none. */
  pages?: readonly number[];
  /** Told after a page was stored. */
  onPage(progress: { page: number; newCount: number; totalPages?: number }): void;
}

/** A submitted file without a verdict. */
export interface StatusRefreshItem {
  id: string;
  mediaType: 'photo' | 'video';
  batchId?: string;
}

export interface StatusRefresher {
  /** The members of the result that only some agencies have. */
  extras: { notSubmitted?: 0; throttled?: false };
  /** Leaves out what the agency cannot be asked about, and puts the rest into the order of asking. */
  arrange?(items: StatusRefreshItem[]): StatusRefreshItem[];
  /** Signs in for one run. */
  connect(signal?: AbortSignal): Promise<RefreshConnection | { signInError: string }>;
}

export interface RefreshConnection {
  /** Asks about the files, stores their verdicts and counts them in the report. Announces nothing. */
  refreshGroup(items: readonly StatusRefreshItem[]): Promise<GroupOutcome>;
  /** Never fails. `isSound`: the run met neither a lost session nor a failure. */
  close?(isSound: boolean): Promise<void>;
}

export interface GroupOutcome {
  counts: Partial<StatusRefreshCounts>;
  /** Why no further group is to be asked. */
  end?: { loginRequired: true } | { throttled: true } | { error: string };
}
