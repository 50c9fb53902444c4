import type { CsvFtpFormat } from '../../../common/agencies/content-type';
import { AGENCY_SUFFIXES } from '../../../common/agencies/csv-export';
import type {
  DestinationCsvOutcome,
  DestinationRunResult,
} from '../../../common/agencies/deliveries/destinations';
import { clockTime, localDay } from '../../../common/local-time';
import { errorText } from '../../lib/error-text';
import { destinationRecordKey } from '../../services/status-controller/upload-records';
import { getDb } from '../../services/storage/database';
import { buildSingleAgencyCsv, type SingleAgencyCsvResult } from '../csv/agency-csv-single';
import { ftpMessage } from '../transfer/transfer-error-kinds';
import { destinationConnectFailure } from '../transfer/transfer-login-errors';
import { type DestinationConnection, openDestinationConnection } from './connection';
import type { RunContext } from './run-context';

export const NO_CSV: DestinationCsvOutcome = { state: 'none', names: [], failed: [] };

type CsvFile = { name: string; body: string };
type CsvFailure = DestinationCsvOutcome['failed'][number];

/** Builds the CSV of the files that arrived and stores it beside them, in one attempt. Never rejects. */
export async function runCsvStep(
  run: RunContext,
  format: CsvFtpFormat,
  sentNames: readonly string[],
): Promise<Pick<DestinationRunResult, 'csv' | 'warnings'>> {
  const { folder, remoteDir, log } = run;
  const time = new Date();
  let built: SingleAgencyCsvResult;
  try {
    built = await buildSingleAgencyCsv(
      getDb(),
      folder,
      sentNames,
      format,
      destinationRecordKey(run.destination.id),
    );
  } catch (error) {
    const failure = {
      name: csvRemoteName(folder, AGENCY_SUFFIXES[format][0], time),
      reason: errorText(error),
    };
    log.error(`CSV ${failure.name} could not be built: ${failure.reason}`);
    return { csv: outcome([], [failure]), warnings: [] };
  }

  const { warnings } = built;
  for (const warning of warnings) log.info(`CSV builder: ${warning}`);
  if (built.files.length === 0) {
    log.info(`no ${format} CSV to send for ${sentNames.length} file(s)`);
    return { csv: NO_CSV, warnings };
  }

  const files = built.files.map(({ suffix, body }) => ({ name: csvRemoteName(folder, suffix, time), body }));
  const failed = await putCsvFiles(run, files);
  const names = files.map(({ name }) => name).filter((name) => !failed.some((file) => file.name === name));
  for (const name of names) log.info(`CSV ${name} sent to ${remoteDir}`);
  for (const { name, reason } of failed) log.warn(`CSV ${name} not sent: ${reason}`);
  return { csv: outcome(names, failed), warnings };
}

/** Not the rule by which the agencies' runs name their CSV files. */
export function csvRemoteName(folder: string, suffix: string, time: Date): string {
  return `${csvFolderBase(folder)}_${suffix}_${localDay(time)}_${clockTime(time).replaceAll(':', '')}.csv`;
}

function csvFolderBase(folder: string): string {
  const pieces = folder.split(/[/\\]+/).filter((piece) => piece !== '');
  const last = pieces.at(-1) ?? '';
  const name = pieces.length === 1 && /^[a-z]:$/i.test(last) ? '' : last;
  return name.replace(/[^A-Za-z0-9.-]+/g, '_').replace(/^_|_$/g, '') || 'cvo';
}

/** Gives those that could not be stored. */
async function putCsvFiles(
  { destination, password, remoteDir }: RunContext,
  files: CsvFile[],
): Promise<CsvFailure[]> {
  let connection: DestinationConnection;
  try {
    connection = await openDestinationConnection(destination, password);
  } catch (error) {
    return files.map(({ name }) => ({ name, reason: destinationConnectFailure(destination, error).message }));
  }
  const failed: CsvFailure[] = [];
  for (const { name, body } of files) {
    await connection
      .upload(remoteDir, name, Buffer.from(body))
      .catch((error) => failed.push({ name, reason: ftpMessage(error) || 'unknown error' }));
  }
  await connection.close();
  return failed;
}

function outcome(names: string[], failed: CsvFailure[]): DestinationCsvOutcome {
  const [first] = failed;
  return first ? { state: 'failed', names, failed, reason: first.reason } : { state: 'sent', names, failed };
}
