import type {
  DepositphotosFailure,
  DepositphotosProgressCode,
} from '../../../common/agencies/deliveries/depositphotos';
import type { PipelineStage, Translatable } from '../../../common/jobs/pipeline';
import { countOf, type Emit, emitError } from '../core/run-voice';
import { emitCode, emitStageCode } from '../core/untracked/voice';

/* Every event of this agency that has a code has `params` too, if only empty ones. */

export interface Progress {
  code: DepositphotosProgressCode;
  message: string;
  params?: Translatable['params'];
}

export const STOPPED_REASON = 'stopped — not sent';

export function emitProgress(emit: Emit, { code, message, params = {} }: Progress): void {
  emitCode(emit, code, message, params);
}

export function emitFailure(emit: Emit, stage: PipelineStage, failure: DepositphotosFailure): void {
  emitError(emit, stage, failure.error, { code: failure.code, params: failure.params ?? {} });
}

export function emitPreparing(emit: Emit, count: number): void {
  const message = `Uploading ${countOf(count)} to Depositphotos…`;
  emitStageCode(emit, 'uploading', 'preparing', message, { count, total: count });
}

export function uploadingLine(current: number, total: number): Progress {
  return { code: 'uploading', message: `Uploading ${current} of ${total}`, params: { current, total } };
}

export function stoppingLine(count: number): Progress {
  const message =
    count === 1
      ? 'Stopping — finishing the file in progress; a large file can take a long time to finish'
      : `Stopping — finishing the ${count} files in progress; large files can take a long time to finish`;
  return { code: 'stopping', message, params: { count } };
}
