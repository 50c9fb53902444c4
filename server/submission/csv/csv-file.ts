import { basename } from 'node:path';
import type { Database } from 'better-sqlite3';
import type { ContentTypePick } from '../../../common/agencies/content-type';
import { parseKeywords } from '../../services/metadata/metadata-row';
import { isVideoFile } from '../../services/sources/scanner';
import type { Holder } from '../../services/storage/moved-files';
import { type MetadataCsvRow, readCsvMetadata } from './agency-csv-metadata';

/** What every agency's CSV is told of a file; each writes what it has a column for. What is not known is empty. */
export interface CsvFile {
  path: string;
  filename: string;
  isVideo: boolean;
  title: string;
  description: string;
  keywords: readonly string[];
  category: string;
  category2: string;
  /** In any spelling. */
  country: string;
  copyright: string;
  releaseName: string;
  editorial: boolean;
  aiGenerated: boolean;
  illustration: boolean;
}

/** In the order of the paths, also those that have no row. */
export function describeFiles(
  db: Database,
  paths: readonly string[],
  holder?: Holder,
  pick?: ContentTypePick,
): CsvFile[] {
  const rows = readCsvMetadata(db, paths, holder, pick);
  return paths.map((path) => describeFile(path, rows.get(path)));
}

/** Nobody has described it yet. */
export function isTextless({ title, description, keywords }: CsvFile): boolean {
  return !title.trim() && !description.trim() && keywords.length === 0;
}

function describeFile(path: string, row: MetadataCsvRow | undefined): CsvFile {
  return {
    path,
    filename: basename(path),
    isVideo: isVideoFile(path),
    title: row?.title ?? '',
    description: row?.description ?? '',
    keywords: parseKeywords(row?.keywords ?? null),
    category: row?.category ?? '',
    category2: row?.category2 ?? '',
    country: row?.country ?? '',
    copyright: row?.copyright ?? '',
    releaseName: row?.release_name ?? '',
    editorial: row?.editorial === 1,
    aiGenerated: row?.ai_generated === 1,
    illustration: row?.illustration === 1,
  };
}
