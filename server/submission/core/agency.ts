import type { AgencyId } from '../../../common/agencies/agencies';
import type { PipelineRequest } from '../../../common/jobs/pipeline';
import type { RunLog } from './run-log';
import type { Emit } from './run-voice';

/** All that shared code may know of an agency: the one export of its folder's `index.ts`. */
export interface Agency {
  id: AgencyId;
  /** Only a tracked agency has one. The others' runs take options of their own, from routes of their own. */
  run?: TrackedRun;
}

/**
 * Takes files to the agency, with `runSubmitFlow` as its outermost layer. It returns early when the signal fires,
 * and fails only for what ends the whole run.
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
