import type { AgencyId } from '../../../common/agencies/agencies';
import type { PipelineRequest } from '../../../common/jobs/pipeline';
import type { SignInRules } from '../browser/sign-in';
import type { AgencyAccount } from './account';
import type { EarningsSource } from './earnings-source';
import type { ReleaseListReader } from './release-list-reader';
import type { RunLog } from './run-log';
import type { Emit } from './run-voice';
import type { UntrackedDelivery } from './untracked/delivery';
import type { VerdictReaders } from './verdict-readers';

/** All that shared code may know of an agency: the one export of its folder's `index.ts`. */
export interface Agency {
  id: AgencyId;
  /** Only a tracked agency has one. */
  run?: TrackedRun;
  /** Only an untracked agency has one. */
  delivery?: UntrackedDelivery;
  /** How shared code gets into the portal, at this page of it or at the agency's own choice. */
  signInRules?(targetUrl?: string): SignInRules<unknown>;
  /** Only a tracked agency has one. It brings the browser driver. */
  account?(): Promise<AgencyAccount>;
  /** Only a tracked agency has them. */
  verdicts?(): Promise<VerdictReaders>;
  /** Only a tracked agency has one. It brings the browser driver. */
  earnings?(): Promise<EarningsSource>;
  releaseList?: ReleaseListReader;
}

/**
 * Takes files to the agency, whose browser is its own meanwhile. It returns early when the signal fires, and fails
 * only for what ends the whole run.
 */
export type TrackedRun = (options: PipelineOptions, emit: Emit, signal: AbortSignal) => Promise<void>;

/** What was asked for, with the defaults filled in and the run's own identity. */
export interface PipelineOptions extends PipelineRequest {
  dryRun: boolean;
  headless: boolean;
  force: boolean;
  runLog: RunLog;
  /** Every history row of the run carries it. */
  runId: string;
}
