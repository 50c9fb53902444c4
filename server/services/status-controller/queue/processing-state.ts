import type { ProcessingState } from '../../../../common/library/records';

// Not built yet: the queue of work. Until then this answers as if there were nothing to do.

/** The state of each file that belongs to queued or running work, keyed by the path as the caller wrote it. */
export function getProcessingStateForFiles(_paths: string[]): Map<string, ProcessingState> {
  return new Map();
}
