import { getSetting } from '../../../../services/storage/settings';
import { emitFile, emitStage, emitUploadCounts } from '../../../core/run-voice';
import type { FtpsConfig } from '../../../transfer/ftp/ftp-session';
import { uploadWithCsvDelay } from '../../../transfer/ftp/ftps-uploader';
import {
  assertTransferConnected,
  shutterstockFtpsConnectFailure,
} from '../../../transfer/transfer-login-errors';
import {
  DEFAULT_CONCURRENCY,
  type ProgressCallback,
  type UploadProgress,
} from '../../../transfer/upload-contract';
import { log } from '../../portal/log';
import { recordShutterstockFtpsRefusal } from '../../portal/recording-step';
import { forgetSent, noteArrival, noteLeaving, type Transfer } from '../../sent-notes';
import type { Run, ShutterstockRunRow } from '../run-state';
import { mediaNoun } from '../submit/submit-options';
import { recordUploading, SHUTTER_AGENCY } from './arrival-notes';
import type { PreparedChunk } from './chunk-prepare';

/** The CSV is in none of the lists. */
export interface ChunkUploadOutcome {
  reachedNames: string[];
  /** By name, in the words of the last error. None after a stop. */
  failures: ReadonlyMap<string, string | undefined>;
  /** Those of the failed that never left whole. What has their name at the portal is not ours. */
  neverWhole: ReadonlySet<string>;
  /** Those of the failed of which not even a part can arrive. */
  noByteFailures: string[];
  /** Those that may have landed twice. */
  sentAgain: ReadonlySet<string>;
  hasCsvArrived: boolean;
  chunkUploadStartedAt: number;
  /** Of those whose cards a later run may replace. */
  transfers: Map<string, Transfer>;
}

/** Sends the media, then their CSV. Fails when no connection opens at all: there would be nothing to wait for. */
export async function uploadShutterstockChunk(
  { emit, summary, signal, dryRun }: Run,
  chunk: PreparedChunk,
  config: FtpsConfig,
  csvPath: string,
  writeCsv: (upload: Pick<ChunkUploadOutcome, 'neverWhole' | 'sentAgain'>) => Promise<void>,
): Promise<ChunkUploadOutcome> {
  const { rows, mediaType, labelPrefix } = chunk;
  emitStage(
    emit,
    'uploading',
    `${labelPrefix}Uploading ${rows.length} ${mediaNoun(mediaType === 'video')} + CSV via FTPS…`,
  );
  const concurrency = Number.parseInt(getSetting('shutterstockMaxFtpUpload') ?? `${DEFAULT_CONCURRENCY}`, 10);
  log(`${labelPrefix}FTPS upload: ${rows.length} files, concurrency=${concurrency}`);
  const chunkUploadStartedAt = Date.now();
  const copies = createCopyNotes(chunk, chunkUploadStartedAt, dryRun);
  const failures = new Map<string, string | undefined>();
  const [neverWhole, noByte, sentAgain] = [new Set<string>(), new Set<string>(), new Set<string>()];
  const counts = { total: rows.length, succeeded: 0, failed: 0 };
  const onProgress: ProgressCallback = ({ fileName, status, attempt, error, ...trace }) => {
    const row = rows.find(({ filename }) => filename === fileName);
    if (trace.wasSentAgain) sentAgain.add(fileName);
    if (row && status === 'error') {
      failures.set(fileName, signal.aborted ? undefined : error);
      if (!trace.mayHaveArrived) neverWhole.add(fileName);
      if (!trace.wroteRemote) noByte.add(fileName);
    }
    if (row && status !== 'error') recordUploading(mediaType, row.absPath);
    if (row) copies.onProgress(row, status, trace.mayHaveArrived);
    emitFile(emit, fileName, status === 'completed' ? 'uploaded' : status, { attempt, error });
    if (!row || (status !== 'completed' && status !== 'error')) return;
    counts[status === 'completed' ? 'succeeded' : 'failed']++;
    emitUploadCounts(emit, counts);
  };
  emitUploadCounts(emit, counts);

  const paths = rows.map(({ absPath }) => absPath);
  const upload = await uploadWithCsvDelay(config, paths, csvPath, onProgress, {
    concurrency,
    signal,
    holder: SHUTTER_AGENCY,
    writeCsv: () => writeCsv({ neverWhole, sentAgain }),
  });
  const check = {
    attempted: rows.length,
    aborted: signal.aborted,
    failureText: shutterstockFtpsConnectFailure,
  };
  recordShutterstockFtpsRefusal(upload, check.attempted, check.aborted);
  assertTransferConnected(upload, check);

  const { succeeded, failed, connectedWorkers, rejectedWorkers } = upload;
  const isMedium = (name: string) => !name.endsWith('.csv');
  const reachedNames = succeeded.filter(isMedium);
  summary.uploaded += reachedNames.length;
  summary.failed += failed.length;
  const workers = `${connectedWorkers}/${concurrency}`;
  log(
    `${labelPrefix}FTPS result: ${succeeded.length} succeeded, ${failed.length} failed, workers=${workers}`,
  );
  if (rejectedWorkers > 0) {
    emitStage(
      emit,
      'uploading',
      `${labelPrefix}FTPS: ${workers} connections accepted (${rejectedWorkers} rejected by server)`,
    );
  }
  for (const name of reachedNames) emitFile(emit, name, 'uploaded');
  return {
    reachedNames,
    failures,
    neverWhole,
    noByteFailures: [...noByte],
    sentAgain,
    hasCsvArrived: succeeded.some((name) => !isMedium(name)),
    chunkUploadStartedAt,
    transfers: copies.transfers,
  };
}

/** So that a later run asks about the copies, should this one not submit them. */
function createCopyNotes(chunk: PreparedChunk, startedAt: number, areForUser: boolean) {
  const { mediaType, serverOffsetMs, uncheckedNames } = chunk;
  const offset = serverOffsetMs ?? 0;
  const since = new Date(startedAt + offset).toISOString();
  const begun = new Map<string, number>();
  const transfers = new Map<string, Transfer>();
  return {
    transfers,
    onProgress(
      { filename, absPath }: ShutterstockRunRow,
      status: UploadProgress['status'],
      mayHaveArrived = false,
    ) {
      const now = Date.now() + offset;
      const note = { absPath, filename, mediaType, since };
      if (status === 'uploading') {
        begun.set(filename, now);
        noteLeaving(note);
      }
      // One that has only lost its last answer has a card there all the same.
      if (status === 'error' && !mayHaveArrived) forgetSent({ id: absPath });
      if (status !== 'completed') return;
      // Any other card may be of a namesake, and with Auto Submit off the user works on them.
      if (!areForUser && serverOffsetMs !== null && !uncheckedNames.includes(filename))
        transfers.set(filename, { from: begun.get(filename) ?? now, until: now });
      noteArrival({ ...note, transfer: transfers.get(filename) });
    },
  };
}
