import { recordAccepted, settle } from '../../../core/same-name/portal-session-memory';
import { isSettled, namesWhere } from '../../portal/batch-files';
import type { BatchSubmitResult } from '../../portal/batch-result';
import type { MediaType } from '../../portal/media';
import { ABORTED } from '../submit/submit-options';
import { noteSeen, noteStranded, SHUTTER_AGENCY, shutterKeyOf } from './arrival-notes';

export interface Settlement {
  mediaType: MediaType;
  result?: Pick<BatchSubmitResult, 'error' | 'files'>;
  stopped: boolean;
  stranded: boolean;
  reachedNames: readonly string[];
  noByteFailures: readonly string[];
}

/** Forgets only what the batch has accounted for, and what never left. Every other name may still arrive. */
export function settleShutterstockChunk(settlement: Settlement): void {
  const { mediaType, result, stopped, stranded, reachedNames, noByteFailures } = settlement;
  const keyOf = shutterKeyOf(mediaType);
  settle(SHUTTER_AGENCY, noByteFailures, keyOf);
  if (stopped || !result || result.error === ABORTED) return;
  if (stranded) {
    noteStranded(mediaType, reachedNames);
    return;
  }
  const { files } = result;
  const copies = [...files].flatMap(([name, { recordIds = [] }]) => recordIds.map((id) => ({ name, id })));
  recordAccepted(SHUTTER_AGENCY, copies, keyOf);
  noteSeen(
    mediaType,
    namesWhere(files, ({ wasSeen }) => wasSeen === true),
  );
  settle(SHUTTER_AGENCY, namesWhere(files, isSettled), keyOf);
}
