/*
 * When a portal refuses the account itself, it would refuse all that is queued behind the run as well. The run
 * leaves word here; the coordinator takes it before it starts the agency's next step.
 */

export interface PortalRefusal {
  kind: 'limit' | 'refusal';
  /** Becomes the error of each ended step and schedule row as it stands, so it names no agency. */
  message: string;
  /** Ends only the steps that carry a file of this type. */
  mediaType?: 'photo' | 'video';
  /** Steps made later are left alone. */
  at: number;
}

const pending = new Map<string, PortalRefusal>();

/** The last report of an agency wins. */
export function reportPortalRefusal(agency: string, refusal: Omit<PortalRefusal, 'at'>): void {
  pending.set(agency, { ...refusal, at: Date.now() });
}

export function takePortalRefusal(agency: string): PortalRefusal | undefined {
  const refusal = pending.get(agency);
  pending.delete(agency);
  return refusal;
}
