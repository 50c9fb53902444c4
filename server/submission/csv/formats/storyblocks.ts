import type { CsvFile } from '../csv-file';
import { buildCsvBody, keywordCell, yesOrNo } from '../csv-primitives';

const STORYBLOCKS_HEADER = 'Filename,Title,Description,Keywords,Editorial,Releases,OriginalCreatorId';

/** One format for stills and videos. */
export function generateStoryblocksCsv(rows: readonly CsvFile[]): string {
  return buildCsvBody(STORYBLOCKS_HEADER, rows.map(cellsOf));
}

function cellsOf(row: CsvFile): string[] {
  return [
    row.filename,
    row.title,
    row.description,
    keywordCell(row.keywords),
    yesOrNo(row.editorial),
    row.releaseName.trim(),
    '', // OriginalCreatorId: given out once Storyblocks has seen the file
  ];
}
