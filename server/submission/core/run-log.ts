import { byTrackedAgency, type TrackedAgency } from '../../../common/agencies/agencies';
import type { PipelineEvent } from '../../../common/jobs/pipeline';
import { clockTime } from '../../../common/local-time';
import { debugError, debugLog } from '../../lib/logger/debug-log';

/** The narration of one run, for its history rows. Of a long run the middle goes: its start and end explain most. */
export interface RunLog {
  record(event: PipelineEvent): void;
  text(): string;
  /** The files of these rows, and those that need none, by the paths that the run knows. */
  readonly recorded: Set<string>;
}

const HEAD_LINES = 500;
const TAIL_LINES = 1500;

export function createRunLog(): RunLog {
  const head: string[] = [];
  const tail: string[] = [];
  let elided = 0;
  return {
    recorded: new Set(),
    record(event) {
      const line = narrationOf(event);
      if (!line) return;
      (head.length < HEAD_LINES ? head : tail).push(line);
      if (tail.length <= TAIL_LINES) return;
      tail.shift();
      elided += 1;
    },
    text: () => [...head, ...(elided > 0 ? [`… ${elided} lines elided …`] : []), ...tail].join('\n'),
  };
}

function narrationOf(event: PipelineEvent): string {
  if (event.type === 'captcha:show') return '';
  const text = event.type === 'pipeline:error' ? event.error : 'message' in event && event.message;
  return text ? `[${clockTime(new Date(event.timestamp))}] ${text}` : '';
}

export const LOG_TAGS = byTrackedAgency(({ logTag }) => logTag);

/** The event's line in the program's own log. */
export function logEvent(agency: TrackedAgency, event: PipelineEvent): void {
  (event.type === 'pipeline:error' ? debugError : debugLog)(LOG_TAGS[agency], logLineOf(event));
}

function logLineOf(event: PipelineEvent): string {
  switch (event.type) {
    case 'pipeline:error':
      return event.error || event.type;
    case 'pipeline:completed': {
      const { submitted, totalFiles, failed, skipped } = event.summary;
      return `Pipeline completed: ${submitted}/${totalFiles} submitted, ${failed} failed, ${skipped} skipped`;
    }
    case 'pipeline:upload-progress':
      return `Upload progress: ${event.completed}/${event.total}`;
    case 'pipeline:file-progress':
      return `File ${event.status}: ${event.fileName}`;
    case 'pipeline:browser-status':
      return event.browserStep ? `[${event.browserStep}] ${event.message}` : event.message;
    case 'pipeline:stage-changed':
      return event.message;
    default:
      return event.type;
  }
}
