/** Why a file did not get onto a portal. Stored with the history, so the names never change. */
export interface FailureReason {
  kind: FailureKind;
  /**
   * With `metadata-excluded` the words of the check or the agency that held the file back, with `upload-failed` the
   * server's.
   */
  detail?: string;
  /** Only with `earlier-same-name-may-arrive`: the instant from which the file can be sent. */
  from?: string;
  /** Only with `blocked`, and never empty. Only the first is put into words. */
  rules?: PortalRule[];
}

export type FailureKind =
  | 'no-keywords'
  | 'no-description'
  | 'no-categories'
  | 'upload-failed'
  | 'metadata-excluded'
  | 'over-keyword-cap'
  | 'never-rendered'
  | 'not-submitted'
  | 'not-on-portal'
  | 'blocked'
  | 'unavailable'
  | 'same-name-on-portal'
  | 'earlier-same-name-may-arrive'
  /** The only kind that marks a file as held, not as failed. */
  | 'payment-not-set-up';

/** A rule of the portal's editor that the uploaded metadata breaks. */
export type PortalRule =
  | { rule: 'illegal-characters'; detail: string }
  | { rule: 'description-too-short' | 'too-few-keywords' | 'too-many-keywords'; count: number }
  | { rule: 'no-category' };
