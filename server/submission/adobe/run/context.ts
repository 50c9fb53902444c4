import type { ContentTypePick } from '../../../../common/agencies/content-type';
import type { PipelineSummary } from '../../../../common/jobs/pipeline';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import type { PortalSession } from '../../browser/session';
import type { RecordingRun } from '../../core/chunk-record';
import { LOG_TAGS } from '../../core/run-log';
import type { Emit } from '../../core/run-voice';
import type { SftpConfig } from '../../transfer/sftp/sftp-session';
import type { AdobeFileMeta } from '../portal/batch-info';
import type { StepReporter } from '../portal/batch-result';
import type { AdobeContentType } from '../portal/content-flags';
import type { AdobeListEntry } from '../portal/requests/list-entries';
import type { StopGrace } from './stop-grace';

export type Route =
  { by: 'chooser' } | { by: 'sftp'; config: SftpConfig; workers: number; ingestSeconds: number };

/** A run whose portal is open. */
export interface AdobeRun extends RecordingRun {
  session: PortalSession;
  route: Route;
  dryRun: boolean;
  contentTypeOverride?: ContentTypePick;
  /** The paths that were stored as submitted when the run began. */
  submittedBefore: Set<string>;
  /** What waited at the portal when its list was last read to the end. */
  lastWholeList: readonly AdobeListEntry[];
  /** Those that the portal did not take over. Further files of these types would be uploaded in vain. */
  untakenTypes: Set<AdobeContentType>;
  summary: PipelineSummary;
  signal: AbortSignal;
  grace: StopGrace;
  emit: Emit;
  onStep: StepReporter;
}

/** No two of its files share a name. */
export interface PlannedChunk {
  contentType: AdobeContentType;
  metas: AdobeFileMeta[];
}

export interface Chunk extends PlannedChunk {
  /** What each of its lines starts with. */
  label: string;
  startedAt: string;
}

/** An earlier chunk may have left its own. */
export function advise({ summary }: AdobeRun, sentence: string): void {
  const { advice } = summary;
  if (!advice?.includes(sentence)) summary.advice = advice ? `${advice} ${sentence}` : sentence;
}

export const log = (line: string) => debugLog(LOG_TAGS.adobe, line);
export const logError = (line: string) => debugError(LOG_TAGS.adobe, line);
