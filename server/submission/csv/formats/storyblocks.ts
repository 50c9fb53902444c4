import { buildCsvBody, keywordCell, yesOrNo } from '../csv-primitives';

export interface StoryblocksCsvRow {
  filename: string;
  title: string;
  description: string;
  keywords: readonly string[];
  editorial: boolean;
  releaseName?: string;
}

const STORYBLOCKS_HEADER = 'Filename,Title,Description,Keywords,Editorial,Releases,OriginalCreatorId';

/** One format for stills and videos. */
export function generateStoryblocksCsv(rows: readonly StoryblocksCsvRow[]): string {
  return buildCsvBody(STORYBLOCKS_HEADER, rows.map(cellsOf));
}

function cellsOf(row: StoryblocksCsvRow): string[] {
  return [
    row.filename,
    row.title,
    row.description,
    keywordCell(row.keywords),
    yesOrNo(row.editorial),
    row.releaseName?.trim() ?? '',
    '', // OriginalCreatorId: given out once Storyblocks has seen the file
  ];
}
