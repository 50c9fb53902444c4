import type { LimitHit } from '../jobs/history';
import type { QuotaFigures } from '../reports/quota';
import type { ReportMediaType } from '../reports/report';

/* The answers of the checks before a submission. Paths come back as they were sent. */

export interface DurationPreflight {
  tooShort: string[];
  tooLong: string[];
  unknown: string[];
  /** How long the ones too short or too long are, by path. */
  seconds: Record<string, number>;
}

export interface AudioPreflight {
  noisy: string[];
  /** Nobody could look: ffprobe does not start. */
  unchecked?: true;
}

/** Files without a category (Shutterstock), or without a real shoot date (Getty). */
export interface MissingPreflight {
  missing: string[];
}

/** The answer of GET /api/microstock/limit-status. */
export interface SubmitLimitStatus {
  limits: LimitHit[];
  /** Shutterstock only. */
  quota?: Record<ReportMediaType, QuotaFigures>;
}
