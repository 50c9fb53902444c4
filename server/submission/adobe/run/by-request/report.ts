import type { Reconciliation } from '../../portal/requests/confirmation';
import type { AdobeSavePayloadResult, IdentifiedFile } from '../../portal/requests/save-payload';

/** What became of each file of a chunk on the request path, as far as the chunk got. */
export interface AdobeFlowReport extends Pick<AdobeSavePayloadResult, 'unmatched' | 'surplus' | 'shared'> {
  identified: IdentifiedFile[];
  /** From name to the id under which the review list shows it. */
  confirmed: Map<string, string>;
  /** Answered as sent, and left pending. */
  rejectedSilently: Reconciliation['rejectedSilently'];
  /** Sent, and in neither list. */
  unconfirmed: string[];
  /** `isLeftThere`: it lacks only its release, which the user can add there. */
  failed: { deliveredName: string; reason: string; isLeftThere?: boolean }[];
  /** The wait after the delivery gave up on these. */
  notIngested: string[];
}

export function emptyAdobeFlowReport(): AdobeFlowReport {
  return {
    identified: [],
    confirmed: new Map(),
    rejectedSilently: [],
    unconfirmed: [],
    failed: [],
    unmatched: [],
    surplus: [],
    shared: [],
    notIngested: [],
  };
}
