import type { AgencyKey } from '../agencies/agencies';

export type ReportAgency = AgencyKey;

/** Two kinds and no third, so that photos and videos always add up to the total. */
export type ReportMediaType = 'photo' | 'video';

export const REPORT_MEDIA_TYPES: readonly ReportMediaType[] = ['photo', 'video'];

/** The search tells videos by the same list: its counts must equal those of the report. */
export const REPORT_VIDEO_EXTENSIONS: readonly string[] = ['.mp4', '.mov', '.avi', '.mkv', '.wmv'];

export function reportMediaType(path: string): ReportMediaType {
  const lowerCase = path.toLowerCase();
  return REPORT_VIDEO_EXTENSIONS.some((extension) => lowerCase.endsWith(extension)) ? 'video' : 'photo';
}

export interface ReportDailyRow {
  agency: ReportAgency;
  /** YYYY-MM-DD by the server's clock. */
  day: string;
  mediaType: ReportMediaType;
  submitted: number;
  approved: number;
  rejected: number;
}

/** The answer of GET /api/microstock/report. Weeks, months and years are the page's to add up. */
export interface MicrostockReport {
  generatedAt: string;
  /** By day, agency and media type; days without activity are left out. */
  daily: ReportDailyRow[];
}
