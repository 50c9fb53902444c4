import { resolve } from 'node:path';
import type { Database } from 'better-sqlite3';
import type { ContentTypePick } from '../../../../../common/agencies/content-type';
import { describeFiles } from '../../../csv/csv-file';
import { type DepositphotosCsvRow, depositphotosCells } from '../../../csv/formats/depositphotos';
import { depositphotosMediaType } from '../../media-type';

interface DepositRowSet {
  /** Of every file that may be sent, by name, in the order of the selection. */
  rows: Map<string, DepositphotosCsvRow>;
  unsupported: string[];
  aiGenerated: string[];
  /** These have a row: they are sent, and never filled. */
  noDescription: string[];
}

/** The rows that the CSV export would write. */
export function loadDepositRows(
  db: Database,
  folder: string,
  names: readonly string[],
  pick?: ContentTypePick,
): DepositRowSet {
  const paths = names.filter(depositphotosMediaType).map((name) => resolve(folder, name));
  const files = describeFiles(db, paths, 'depositphotos', pick);
  const accepted = files.filter(({ aiGenerated }) => !aiGenerated);
  return {
    rows: new Map(accepted.map((row) => [row.filename, row])),
    unsupported: names.filter((name) => !depositphotosMediaType(name)),
    aiGenerated: files.filter(({ aiGenerated }) => aiGenerated).map(({ filename }) => filename),
    noDescription: accepted.filter((row) => !depositphotosCells(row).description).map((row) => row.filename),
  };
}
