import { joinAdobeReleaseTitles } from '../../../../common/releases/adobe-release-titles';
import { buildCsvBody, capAdobeTitle, keywordCell } from '../csv-primitives';
import { resolveAdobeCategory } from './adobe-categories';

interface AdobeCsvRow {
  /** The name under which the file was delivered. */
  filename: string;
  title: string;
  keywords: readonly string[];
  /** A category's name. */
  category: string;
  modelRelease?: boolean;
  adobeReleaseTitles?: readonly string[];
}

const ADOBE_HEADER = 'Filename,Title,Keywords,Category,Releases';

export function generateAdobeCsv(rows: readonly AdobeCsvRow[]): string {
  return buildCsvBody(ADOBE_HEADER, rows.map(cellsOf));
}

function cellsOf(row: AdobeCsvRow): string[] {
  return [
    row.filename,
    capAdobeTitle(row.title),
    keywordCell(row.keywords, ', '),
    String(resolveAdobeCategory(row.category)),
    resolveReleasesField(row),
  ];
}

/** Unticking the release keeps the chosen titles, but sends none. */
function resolveReleasesField({ modelRelease, adobeReleaseTitles }: AdobeCsvRow): string {
  return modelRelease === true ? joinAdobeReleaseTitles(adobeReleaseTitles ?? []) : '';
}
