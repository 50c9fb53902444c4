import { joinAdobeReleaseTitles } from '../../../../common/releases/adobe-release-titles';
import { buildCsvBody, capAdobeTitle, keywordCell } from '../csv-primitives';
import { resolveAdobeCategory } from './adobe-categories';

export interface AdobeCsvRow {
  filename: string;
  title: string;
  keywords: readonly string[];
  /** A category's name. */
  category: string;
  modelRelease?: boolean;
  adobeReleaseTitles?: readonly string[];
}

export interface QueueCsvRow {
  /** The name under which the file was delivered. */
  sanitized_name: string;
  title: string;
  keywords: readonly string[];
  /** Adobe's number, resolved already. */
  category: string;
  modelRelease: boolean;
  adobeReleaseTitles: readonly string[];
}

const ADOBE_HEADER = 'Filename,Title,Keywords,Category,Releases';

export function generateAdobeCsv(rows: readonly AdobeCsvRow[]): string {
  return buildCsvBody(
    ADOBE_HEADER,
    rows.map((row) => cellsOf(row, row.filename, String(resolveAdobeCategory(row.category)))),
  );
}

export function generateAdobeCsvFromQueue(rows: readonly QueueCsvRow[]): string {
  return buildCsvBody(
    ADOBE_HEADER,
    rows.map((row) => cellsOf(row, row.sanitized_name, row.category)),
  );
}

function cellsOf(row: AdobeCsvRow | QueueCsvRow, filename: string, categoryNumber: string): string[] {
  return [
    filename,
    capAdobeTitle(row.title),
    keywordCell(row.keywords, ', '),
    categoryNumber,
    resolveReleasesField(row),
  ];
}

/** Unticking the release keeps the chosen titles, but sends none. */
function resolveReleasesField({ modelRelease, adobeReleaseTitles }: AdobeCsvRow | QueueCsvRow): string {
  return modelRelease === true ? joinAdobeReleaseTitles(adobeReleaseTitles ?? []) : '';
}
