import type { ReportMediaType } from './report';

export interface QuotaFigures {
  used: number;
  cap: number;
  /** Never below 0. */
  remaining: number;
}

/** The answer of GET /api/microstock/shutter-quota. */
export interface ShutterQuotaAnswer extends QuotaFigures {
  mediaType: ReportMediaType;
  /** When the next slots come back, as an ISO instant. Null, like their number, while none is taken. */
  nextCapacityAt: string | null;
  nextCapacitySlots: number | null;
}
