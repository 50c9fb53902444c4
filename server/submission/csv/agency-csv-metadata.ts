import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import { applyContentTypePick, type ContentTypePick } from '../../../common/agencies/content-type';
import { withoutCameraDescription } from '../../../common/library/own-texts';
import type { FolderFlags } from '../../../common/library/records';
import {
  getFolderFlags,
  type OwnFlags,
  resolveImageFlagsFromData,
  toOwnFlags,
} from '../../services/metadata/folder-flags';
import type { MetadataRow } from '../../services/metadata/metadata-row';
import { type Holder, placeNow } from '../../services/storage/moved-files';
import { readRowsOfFiles } from '../../services/storage/rows-of-files';
import { storedForm } from '../../services/storage/stored-paths';

/* The one read of stored metadata, so that every road to an agency sends the same values for a file. */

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
  'release_name',
] as const;

export type MetadataCsvRow = Pick<MetadataRow, (typeof COLUMNS)[number]>;

/**
 * The rows as an agency gets them, each under the path that was asked for. A pick holds for this one read and is
 * never stored; an AI-generated file keeps all its marks, whatever was picked.
 */
export function readCsvMetadata(
  db: Database,
  paths: readonly string[],
  holder: Holder | undefined,
  pick?: ContentTypePick,
): Map<string, MetadataCsvRow> {
  const rows = readStoredRows(db, paths, holder);
  const folderTypes = new Map<string, FolderFlags>();
  for (const [path, stored] of rows) {
    const folder = dirname(stored.file_path);
    const type = folderTypes.get(folder) ?? getFolderFlags(folder);
    folderTypes.set(folder, type);
    const row = underFolderType(withoutCameraDescription(stored), type);
    rows.set(path, pick ? pickCsvRow(row, pick) : row);
  }
  return rows;
}

/**
 * The rows of the paths that have one, each under the path as it was asked for. The index may spell it in another
 * letter case, and the user may have renamed a holder's file between its upload and its CSV.
 */
export function readStoredRows(
  db: Database,
  paths: readonly string[],
  holder?: Holder,
): Map<string, MetadataCsvRow> {
  const rowsAt = readRowsOfFiles<MetadataCsvRow>(
    db,
    paths.map((path) => storedForm(placeNow(holder, path))),
    COLUMNS.join(', '),
    'image_metadata ON file_path = asked.value',
  );
  return new Map(
    paths.flatMap((path, place) =>
      rowsAt(place)
        .slice(0, 1)
        .map((row) => [path, row] as const),
    ),
  );
}

/**
 * A file that was moved into a typed folder has kept its own marks, while the editor shows the folder's and locks
 * them. The agency is told what the user sees, except that no folder takes a file's own AI mark away.
 */
function underFolderType(row: MetadataCsvRow, type: FolderFlags): MetadataCsvRow {
  const own = toOwnFlags(row);
  return own.aiGenerated ? row : withMarks(row, resolveImageFlagsFromData(own, type));
}

function pickCsvRow(row: MetadataCsvRow, pick: ContentTypePick): MetadataCsvRow {
  const marks = toOwnFlags(row);
  return marks.aiGenerated ? row : withMarks(row, applyContentTypePick(marks, pick));
}

function withMarks(row: MetadataCsvRow, marks: OwnFlags): MetadataCsvRow {
  return {
    ...row,
    editorial: Number(marks.editorial),
    ai_generated: Number(marks.aiGenerated),
    illustration: Number(marks.illustration),
  };
}
