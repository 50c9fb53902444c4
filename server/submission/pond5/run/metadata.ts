import { writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorText } from '../../../lib/error-text';
import { getDb } from '../../../services/storage/database';
import { placeNow } from '../../../services/storage/moved-files';
import { getSetting } from '../../../services/storage/settings';
import { emitBrowser, emitStage } from '../../core/run-voice';
import type { CsvFile } from '../../csv/csv-file';
import { timestampedCsvName } from '../../csv/csv-file-names';
import { generatePond5Csv } from '../../csv/formats/pond5';
import { buildPond5Rows } from '../../csv/pond5-batch';
import { type ApplyCsvResult, applyCsvOnPage } from '../portal/apply-csv';
import { log } from '../portal/log';
import { type OnPortal, type Pond5Run, skipFile } from './run-state';

/** A file without a row is skipped, and so not uploaded either. */
export function buildRows(run: Pond5Run, names: readonly string[]): CsvFile[] {
  const count = run.options.files.length;
  emitStage(run.emit, 'csv-generation', `Building Pond5 metadata rows for ${count} file(s)…`);
  const { rows, skipped } = readRows(run, names);
  for (const { path, reason } of skipped) {
    skipFile(run, basename(path), reason);
    if (reason === 'no metadata to apply') run.withoutTexts.push(basename(path));
  }
  return rows;
}

function readRows({ options }: Pond5Run, names: readonly string[]) {
  const { folder, contentTypeOverride: pick } = options;
  return buildPond5Rows(
    getDb(),
    folder,
    names.map((name) => join(folder, name)),
    getSetting('defaultCountry') ?? '',
    pick === 'commercial' || pick === 'editorial' ? pick : undefined,
  );
}

/** The upload may have taken hours, in which the user went on. A file that has no texts any more keeps its first. */
function withLatestTexts(run: Pond5Run, rows: readonly CsvFile[]): CsvFile[] {
  const latest = readRows(
    run,
    rows.map(({ filename }) => filename),
  );
  const byName = new Map(latest.rows.map((row) => [row.filename, row]));
  return rows.map((row) => byName.get(row.filename) ?? row);
}

/** Nothing when there was nothing to apply, or nothing to apply it to. */
export async function applyMetadata(
  run: Pond5Run,
  onPortal: OnPortal,
  rows: readonly CsvFile[],
): Promise<ApplyCsvResult | undefined> {
  if (rows.length === 0 || run.targetClipIds.size === 0) {
    log().info(`apply skipped: ${rows.length} row(s), ${run.targetClipIds.size} clip(s)`);
    return undefined;
  }
  const say = (message: string) => emitBrowser(run.emit, message, 'upload-csv');
  emitStage(run.emit, 'browser-submit', `Applying metadata CSV to ${rows.length} clip(s)…`);
  const csv = generatePond5Csv(withLatestTexts(run, rows));
  const folder = placeNow('pond5', run.options.folder);
  const copyName = retainedCsvName(folder);
  await writeFile(join(folder, copyName), csv).then(
    () => say(`Saved metadata CSV: ${copyName}`),
    (error: unknown) => log().error(`could not save applied CSV copy: ${errorText(error)}`),
  );

  const filenames = rows.map(({ filename }) => filename);
  const result = await onPortal((page) => applyCsvOnPage(page, csv, filenames));
  say(
    result.success
      ? `Pond5 apply: updated ${result.updated ?? result.dryRunMatches} clip(s)`
      : 'Pond5 apply reported no update — check clip metadata on Pond5',
  );
  return result;
}

function retainedCsvName(folder: string): string {
  return timestampedCsvName(basename(folder), 'pond5');
}
