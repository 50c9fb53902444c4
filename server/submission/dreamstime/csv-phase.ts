import { basename, resolve } from 'node:path';
import type { Database } from 'better-sqlite3';
import type { CsvSuffix } from '../../../common/agencies/csv-export';
import {
  DREAMSTIME_PROGRESS_CODES as CODES,
  type DreamstimeCsvKind,
  type DreamstimeSummary,
} from '../../../common/agencies/deliveries/dreamstime';
import type { UntrackedRunRequest } from '../../../common/agencies/deliveries/untracked';
import { getDb } from '../../services/storage/database';
import { countOf, type Emit } from '../core/run-voice';
import { writeRunCsv } from '../core/untracked/files';
import { emitCode, emitStageCode } from '../core/untracked/voice';
import { buildAgencyCsvs } from '../csv/agency-csv-export';
import { readCsvMetadata } from '../csv/agency-csv-metadata';
import type { FtpConnect } from '../transfer/ftp/ftp-session';
import { log } from './connection';
import { deliverCsv } from './csv-delivery';
import { namesFor } from './folders';

export interface RunContext {
  options: UntrackedRunRequest;
  /** Filled in as the run goes. */
  summary: DreamstimeSummary;
  connect: FtpConnect;
  emit: Emit;
  signal: AbortSignal;
}

/** Builds, keeps and delivers the CSV files for what Dreamstime has taken in. Rejects when one cannot be made. */
export async function csvPhase(names: readonly string[], run: RunContext): Promise<void> {
  const { options, summary, connect, emit, signal } = run;
  const { folder, files, contentTypeOverride } = options;
  if (names.length === 0 || signal.aborted) return;
  const building = `Building the Dreamstime CSV for ${countOf(names.length)}…`;
  emitStageCode(emit, 'csv-generation', CODES.building, building, { count: names.length });

  // One blank title makes Dreamstime refuse the whole CSV.
  const paths = names.map((name) => resolve(folder, name));
  const titled = titledPaths(getDb(), paths);
  summary.untitled = names.filter((name) => !titled.has(resolve(folder, name)));
  if (titled.size === 0) return;

  const built = await buildAgencyCsvs(getDb(), folder, [...titled], contentTypeOverride, {
    agencies: ['dreamstime'],
    holder: 'dreamstime',
  });
  summary.builderWarnings = built.warnings;
  summary.builderSkipped.push(...built.skipped.map(({ path, reason }) => ({ name: basename(path), reason })));
  for (const { path } of built.skipped) titled.delete(path);

  // One after the other: two never stand in "/" together.
  for (const { kind, path } of await writeTimestampedCsvs(folder, built.bodies)) {
    const onAttempt = (attempt: number, max: number) =>
      emitCode(emit, CODES.applying, `Applying CSV (attempt ${attempt} of ${max})`, { attempt, max, kind });
    const ownNames = new Set(files);
    const { status, attempts, error } = await deliverCsv(path, { connect, signal, ownNames, onAttempt });
    log().info(
      `${kind} CSV ${basename(path)}: ${status} after ${attempts} attempt(s)${error ? ` — ${error}` : ''}`,
    );
    const rows = namesFor(kind === 'video' ? '/video' : '/', titled).length;
    summary.csvs.push({ kind, localPath: path, rows, status, attempts });
  }
}

/** By the builder's own read, so that a file that has a title here never goes out without one. */
function titledPaths(db: Database, paths: readonly string[]): Set<string> {
  const rows = readCsvMetadata(db, paths, 'dreamstime');
  return new Set(paths.filter((path) => rows.get(path)?.title?.trim()));
}

async function writeTimestampedCsvs(folder: string, bodies: ReadonlyMap<CsvSuffix, string>) {
  const written: { kind: DreamstimeCsvKind; path: string }[] = [];
  // By their names, both belong to one run.
  const now = new Date();
  for (const kind of ['video', 'image'] as const) {
    const suffix = `dreamstime_${kind}` as const;
    const body = bodies.get(suffix);
    if (body !== undefined)
      written.push({ kind, path: await writeRunCsv('dreamstime', folder, suffix, body, now) });
  }
  return written;
}
