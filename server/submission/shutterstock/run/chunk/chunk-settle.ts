import { recordAccepted, settle } from '../../../core/same-name/portal-session-memory';
import type { BatchSubmitResult } from '../../portal/batch-result';
import type { MediaType } from '../../portal/media';
import { ABORTED } from '../submit/submit-options';
import { noteSeen, noteStranded, SHUTTER_AGENCY, shutterKeyOf } from './arrival-notes';

export interface Settlement {
  mediaType: MediaType;
  result?: Pick<BatchSubmitResult, 'error' | 'settledNames' | 'acceptedCopies' | 'seenNames'>;
  stopped: boolean;
  stranded: boolean;
  reachedNames: readonly string[];
  noByteFailures: readonly string[];
}

/** Forgets only what the batch has accounted for, and what never left. Every other name may still arrive. */
export function settleShutterstockChunk(settlement: Settlement): { settled: string[] } {
  const { mediaType, result, stopped, stranded, reachedNames, noByteFailures } = settlement;
  const keyOf = shutterKeyOf(mediaType);
  const forget = (accountedFor: readonly string[] = []) => {
    const settled = [...new Set([...accountedFor, ...noByteFailures])];
    settle(SHUTTER_AGENCY, settled, keyOf);
    return { settled };
  };

  if (stopped || !result || result.error === ABORTED) return forget();
  if (stranded) {
    noteStranded(mediaType, reachedNames);
    return forget();
  }
  const copies = (result.acceptedCopies ?? []).flatMap(({ name, ids }) => ids.map((id) => ({ name, id })));
  recordAccepted(SHUTTER_AGENCY, copies, keyOf);
  noteSeen(mediaType, result.seenNames ?? []);
  return forget(result.settledNames);
}
