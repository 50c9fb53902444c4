import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import { applyContentTypePick, type ContentTypePick } from '../../../common/agencies/content-type';
import type { FolderFlags } from '../../../common/library/records';
import { getFolderFlags, resolveImageFlagsFromData, toOwnFlags } from '../../services/metadata/folder-flags';
import type { MetadataRow } from '../../services/metadata/metadata-row';
import { readRowsOfFiles } from '../../services/storage/rows-of-files';
import { storedForm } from '../../services/storage/stored-paths';

/** The one read of stored metadata, so that every road to an agency sends the same values for a file. */

const COLUMNS = [
  'file_path',
  'title',
  'description',
  'keywords',
  'category',
  'category2',
  'country',
  'copyright',
  'creator',
  'editorial',
  'ai_generated',
  'illustration',
  'model_release',
  'release_name',
] as const;

export type MetadataCsvRow = Pick<MetadataRow, (typeof COLUMNS)[number]>;

/**
 * The rows of the paths that have one, each under the path as it was asked for: the index may spell it in another
 * letter case. A pick holds for this one read and is never stored.
 */
export function readCsvMetadata(
  db: Database,
  paths: readonly string[],
  pick?: ContentTypePick,
): Map<string, MetadataCsvRow> {
  const rowsAt = readRowsOfFiles<MetadataCsvRow>(
    db,
    paths.map(storedForm),
    COLUMNS.join(', '),
    'image_metadata ON file_path = asked.value',
  );
  const isAiMarked = createAiMarkedCheck();
  const rows = new Map<string, MetadataCsvRow>();
  paths.forEach((path, place) => {
    const [row] = rowsAt(place);
    if (row) rows.set(path, pick ? pickCsvRow(row, pick, isAiMarked(row.file_path, row.ai_generated)) : row);
  });
  return rows;
}

/** Tells whether a file counts as AI-generated. Remembers the type of each folder, so it serves one read only. */
export function createAiMarkedCheck(): (filePath: string, ownAiGenerated: number) => boolean {
  const known = new Map<string, FolderFlags>();
  return (filePath, ownAiGenerated) => {
    const folder = dirname(filePath);
    const flags = known.get(folder) ?? getFolderFlags(folder);
    known.set(folder, flags);
    return aiMarkedForPick(ownAiGenerated, flags);
  };
}

export function aiMarkedForPick(ownAiGenerated: number, folderFlags: FolderFlags): boolean {
  return ownAiGenerated !== 0 || resolveImageFlagsFromData(null, folderFlags).aiGenerated;
}

/** The row as it is sent under a pick. An AI-generated file keeps all its marks, whatever was picked. */
export function pickCsvRow(row: MetadataCsvRow, pick: ContentTypePick, isAiMarked: boolean): MetadataCsvRow {
  if (isAiMarked) return row;
  const flags = applyContentTypePick({ ...toOwnFlags(row), aiGenerated: false }, pick);
  return {
    ...row,
    editorial: Number(flags.editorial),
    ai_generated: Number(flags.aiGenerated),
    illustration: Number(flags.illustration),
  };
}
