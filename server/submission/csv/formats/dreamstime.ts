import type { CsvFile } from '../csv-file';
import { buildCsvBody, cutAt, keywordCell } from '../csv-primitives';
import { resolveDreamstimeCategories } from './dreamstime-categories';

/** One title above 130 makes Dreamstime refuse the whole file. */
const MAX_DREAMSTIME_TITLE = 128;
const MAX_DREAMSTIME_DESCRIPTION = 750;

const DREAMSTIME_VIDEO_HEADER =
  'Filename,Video Name,Description,Category 1,Category 2,Category 3,keywords,W-EL,SR-EL,SR-Price,Editorial,MR doc Ids,Pr Docs';
const DREAMSTIME_IMAGE_HEADER =
  'Filename,Image Name,Description,Category 1,Category 2,Category 3,keywords,Free,W-EL,P-EL,SR-EL,SR-Price,Editorial,MR doc Ids,Pr Docs';

// The columns from "keywords" to "Editorial" give a file away or opt it into extended licences. We never do.
const VIDEO_LICENCES = ['0', '0', '0'];
const IMAGE_LICENCES = ['0', '0', '0', '0', '0'];

export function generateDreamstimeVideoCsv(rows: readonly CsvFile[]): string {
  return buildCsvBody(
    DREAMSTIME_VIDEO_HEADER,
    rows.map((row) => cellsOf(row, VIDEO_LICENCES)),
  );
}

export function generateDreamstimeImageCsv(rows: readonly CsvFile[]): string {
  return buildCsvBody(
    DREAMSTIME_IMAGE_HEADER,
    rows.map((row) => cellsOf(row, IMAGE_LICENCES)),
  );
}

function cellsOf(row: CsvFile, licences: readonly string[]): string[] {
  return [
    row.filename,
    ...distinctTitleAndDescription(
      cutAt(row.title, MAX_DREAMSTIME_TITLE),
      cutAt(row.description, MAX_DREAMSTIME_DESCRIPTION),
    ),
    ...categoryCells(row),
    keywordCell(row.keywords),
    ...licences,
    row.editorial ? '1' : '0',
    '', // MR doc Ids: given out after a separate upload of the release
    '', // Pr Docs
  ];
}

function categoryCells({ category, category2, aiGenerated }: CsvFile): string[] {
  const { cat1, cat2 } = resolveDreamstimeCategories(category, category2, aiGenerated);
  return [String(cat1), String(cat2 ?? ''), ''];
}

const TRAILING_SENTENCE_PUNCTUATION = /[\s.!?,;:…。！？，；：．]+$/;

/**
 * One description that equals its title makes Dreamstime refuse the whole file, so they are set apart by
 * punctuation. The comparison is looser than theirs: a false match costs only a mark.
 */
function distinctTitleAndDescription(title: string, description: string): [string, string] {
  if (title.trim() === '' || looseForm(title) !== looseForm(description)) return [title, description];
  const bare = title.replace(TRAILING_SENTENCE_PUNCTUATION, '');
  if (bare !== '' && bare !== title.trimEnd()) return [bare, description];
  return [title, `${description.trimEnd()}.`];
}

function looseForm(text: string): string {
  return text.trim().replace(/\s+/g, ' ').toLowerCase();
}
