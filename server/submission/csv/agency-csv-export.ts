import { rm, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';
import type { ContentTypePick } from '../../../common/agencies/content-type';
import {
  AGENCY_SUFFIXES,
  type AgencyCsvExportResult,
  BOM_AGENCIES,
  CSV_AGENCIES,
  type CsvAgency,
  type OutsideFolder,
} from '../../../common/agencies/csv-export';
import { normalizePath } from '../../../common/paths';
import { inTurns } from '../../lib/turns/in-turns';
import { resolveCaptureDatesForCsv } from '../../services/metadata/dates/shoot-date-resolution';
import { isVideoFile } from '../../services/sources/scanner';
import { getDb } from '../../services/storage/database';
import type { Holder } from '../../services/storage/moved-files';
import { getSetting } from '../../services/storage/settings';
import { readCsvMetadata } from './agency-csv-metadata';
import {
  type AgencyRowSets,
  agencyBodies,
  type CsvBodies,
  collectAgencyRows,
  depositphotosWarnings,
  dreamstimeWarnings,
  noAgencyRows,
  renderIfAny,
} from './agency-csv-rows';
import { safeCsvBase } from './csv-file-names';
import { BYTE_ORDER_MARK } from './csv-primitives';
import { selectInFolder } from './folder-selection';
import {
  type GettyImageCsvRow,
  generateGettyCreativeImageCsv,
  generateGettyEditorialImageCsv,
  generateGettyVideoCsv,
} from './getty/getty-csv';

interface AgencyCsvBuildResult {
  bodies: CsvBodies;
  skipped: OutsideFolder[];
  /** All sentences of `warningsByAgency`. */
  warnings: string[];
  warningsByAgency: Partial<Record<CsvAgency, string[]>>;
  /** The names of the files that were left out of Depositphotos. */
  depositAiGenerated: string[];
}

/**
 * The CSV texts of a selection; writes nothing. Getty's need a look into every file for its date, which a caller
 * who has no use for them can spare.
 */
export async function buildAgencyCsvs(
  db: Database,
  folder: string,
  files: readonly string[],
  pick?: ContentTypePick,
  { withGetty = true, holder }: { withGetty?: boolean; holder?: Holder } = {},
): Promise<AgencyCsvBuildResult> {
  const { accepted, skipped } = selectInFolder(folder, files);
  const sets = noAgencyRows();
  for await (const paths of inTurns(accepted)) {
    const stored = readCsvMetadata(db, paths, holder, pick);
    collectAgencyRows(paths, stored, getSetting('defaultCountry') ?? '', sets);
  }
  const bodies: CsvBodies = new Map();
  for (const [suffix, body] of agencyBodies(sets)) {
    bodies.set(suffix, body);
    await nextTurn();
  }
  const getty = withGetty ? await buildGettyBodies(sets, accepted, resolve(folder)) : [];
  const warnings = dreamstimeWarnings(sets);
  return {
    bodies: new Map([...bodies, ...getty]),
    skipped,
    warnings,
    warningsByAgency: warnings.length > 0 ? { dreamstime: warnings } : {},
    depositAiGenerated: sets.depositAiGenerated,
  };
}

/**
 * Writes the files of the named agencies, or of all, beside the media, in place of those of the last export.
 * When one cannot be written, those before it stay.
 */
export async function writeAgencyCsvsToFolder(
  folder: string,
  files: readonly string[],
  db: Database = getDb(),
  agencies?: readonly string[],
): Promise<AgencyCsvExportResult> {
  const selected = CSV_AGENCIES.filter((agency) => !agencies || agencies.includes(agency));
  const built = await buildAgencyCsvs(db, folder, files, undefined, {
    withGetty: selected.includes('getty'),
  });
  const base = safeCsvBase(folder);
  const written: string[] = [];
  for (const agency of selected) {
    for (const suffix of AGENCY_SUFFIXES[agency]) {
      const body = built.bodies.get(suffix);
      if (body === undefined) continue;
      const path = resolve(folder, `${base}_${suffix}.csv`);
      // It may be a link to any other file, in a folder that came from somebody else.
      await rm(path, { force: true });
      await writeFile(path, BOM_AGENCIES.has(agency) ? BYTE_ORDER_MARK + body : body);
      written.push(path);
    }
  }
  const warnings = selected.flatMap((agency) => built.warningsByAgency[agency] ?? []);
  if (selected.includes('deposit')) warnings.push(...depositphotosWarnings(built));
  return { written, skipped: built.skipped, warnings };
}

/** Goes by full paths, so that a file in a subfolder has its date and its texts too. */
async function buildGettyBodies(
  sets: AgencyRowSets,
  paths: readonly string[],
  folder: string,
): Promise<CsvBodies> {
  const dates = await resolveCaptureDatesForCsv(paths, folder);
  const dated = (row: GettyImageCsvRow) => ({ ...row, dateCreated: dates.get(normalizePath(row.filename)) });
  const bodies: CsvBodies = new Map();
  renderIfAny(bodies, 'getty_video', paths.filter(isVideoFile), (videos) =>
    generateGettyVideoCsv(videos, folder, dates),
  );
  renderIfAny(bodies, 'getty_creative', sets.gettyCreative.map(dated), generateGettyCreativeImageCsv);
  renderIfAny(bodies, 'getty_editorial', sets.gettyEditorial.map(dated), generateGettyEditorialImageCsv);
  return bodies;
}
