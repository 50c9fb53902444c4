import type { BatchProgress } from '../../../common/ai/batch';
import type { AiRecognitionResult } from '../../../common/ai/recognition';
import { isMetadataReady } from '../../../common/library/metadata-text';
import { resolveReadyMinKeywords } from '../../services/metadata/readiness';

export type OnProgress = (frame: BatchProgress) => void;

/** A loop's count, and the frames that carry it. */
export function createTally(total: number, onProgress: OnProgress) {
  const floor = keywordFloor();
  const tally = {
    total,
    completed: 0,
    tell(status: BatchProgress['status'], currentFile: string, more?: Partial<BatchProgress>): void {
      onProgress({ totalFiles: total, completedFiles: tally.completed, currentFile, status, ...more });
    },
    /** Counts and tells in one step, so that no two files carry the same count. */
    complete(file: string, result: AiRecognitionResult): void {
      tally.completed += 1;
      const verdict = floor === undefined ? {} : { metadataComplete: isMetadataReady(result, floor) };
      tally.tell('completed', file, { result, ...verdict });
    },
  };
  return tally;
}

/** Read before the first file: a failure after a file was saved would be taken for that file's. */
function keywordFloor(): number | undefined {
  try {
    return resolveReadyMinKeywords();
  } catch {
    return undefined;
  }
}
