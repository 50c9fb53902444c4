import { extname, join } from 'node:path';
import type {
  DestinationCsvOutcome,
  DestinationFailure,
  DestinationFileOutcome,
  DestinationRunResult,
} from '../../../common/agencies/deliveries/destinations';
import { SUPPORTED_EXTENSIONS } from '../../../common/agencies/still-extensions';
import { isOtherShot } from '../../services/metadata/embedded/awaited-photos';
import { readIntoIndex } from '../../services/metadata/embedded/embedded-import';
import { writeStoredMetadata } from '../../services/metadata/embedded/write-back';
import { isDoubtful } from '../../services/status-controller/replaced-files';
import { NO_CSV, runCsvStep } from './csv-step';
import { englishRunSummary } from './log';
import type { RunContext } from './run-context';
import { failedFile, runDestinationTransfer } from './transfer-step';

const METADATA_WRITE_REASON = 'could not write its metadata into the file; not sent';
const DOUBTFUL_REASON =
  'may be a new file under an old name; not sent. Answer the question in its folder first';
const BACKSLASH_TEXT = 'its name has a backslash, which a server may take for a folder — rename it';

/** The CSV of the next run lists only what that run sends. */
const NO_CSV_AFTER_STOP: DestinationCsvOutcome = {
  ...NO_CSV,
  state: 'failed',
  reason: 'Export CSV makes one for what has arrived',
};

/** An error means that no connection opened at all. */
type DestinationRunOutcome =
  { kind: 'completed'; result: DestinationRunResult } | { kind: 'error'; error: DestinationFailure };

/** One upload to a destination: metadata into the photos, the files, then the CSV of those that arrived. */
export async function runFtpDestinationPipeline(run: RunContext): Promise<DestinationRunOutcome> {
  const { destination, folder, remoteDir, csv, signal, log } = run;
  const { protocol, host, port, parallelUploads } = destination;
  const total = run.files.length;
  const target = `${protocol} ${host}:${port} ${remoteDir}, ${parallelUploads} at a time`;
  log.info(`run start: ${total} file(s) from "${folder}" to ${target}${csv ? `, CSV ${csv.format}` : ''}`);

  function finish(
    facts: Pick<DestinationRunResult, 'files'> & Partial<DestinationRunResult>,
  ): DestinationRunOutcome {
    const durationMs = Date.now() - run.startedAt;
    const result = {
      host,
      remoteDir,
      total,
      durationMs,
      stopped: null,
      cut: [],
      csv: NO_CSV,
      warnings: [],
      ...facts,
    };
    log.info(`run end: ${englishRunSummary(result)}`);
    return { kind: 'completed', result };
  }

  const misnamed = run.files.filter((name) => name.includes('\\'));
  const named = run.files.filter((name) => !misnamed.includes(name));
  const keptBack = [
    ...misnamed.map((name) => failedFile(name, BACKSLASH_TEXT)),
    ...(await writeMetadataIntoPhotos({ ...run, files: named })),
  ];
  if (signal.aborted) return finish({ files: keptBack, stopped: 'metadata' });

  const keptNames = new Set(keptBack.map(({ name }) => name));
  const going = named.filter((name) => !keptNames.has(name));
  if (going.length === 0) return finish({ files: keptBack });
  const transfer = await runDestinationTransfer(run, going);
  if (transfer.kind === 'error') {
    log.error(`run ended with no connection: ${transfer.error.code} — ${transfer.error.message}`);
    return transfer;
  }
  const files = [...keptBack, ...transfer.files];
  const sent = files.filter(({ ok }) => ok).map(({ name }) => name);
  const wantsCsv = csv && sent.length > 0;
  if (signal.aborted) {
    const outcome = wantsCsv ? NO_CSV_AFTER_STOP : NO_CSV;
    return finish({ files, cut: transfer.cut, stopped: 'transfer', csv: outcome });
  }
  if (!wantsCsv) return finish({ files });
  return finish({ files, ...(await runCsvStep(run, csv.format, sent)) });
}

/**
 * A server that only takes files gets title and keywords in no other way. Gives the photos where it failed, and those that
 * may be new: what is stored would replace their own texts.
 */
async function writeMetadataIntoPhotos(run: RunContext): Promise<DestinationFileOutcome[]> {
  const photos = run.files.filter((name) => SUPPORTED_EXTENSIONS.has(extname(name).toLowerCase()));
  const keptBack: DestinationFileOutcome[] = [];
  for (const [index, name] of photos.entries()) {
    if (run.signal.aborted) break;
    run.onProgress({ step: 'metadata', i: index + 1, n: photos.length, file: name });
    const path = join(run.folder, name);
    // An index that cannot be written holds up no file.
    await readIntoIndex([path], run.signal).catch(() => {});
    if (isDoubtful(path) || (await isOtherShot(path))) {
      run.log.warn(`${name}: ${DOUBTFUL_REASON}`);
      keptBack.push({ name, ok: false, reasonCode: 'doubtful', reason: DOUBTFUL_REASON });
      continue;
    }
    const written = await writeStoredMetadata(path);
    if (typeof written === 'string') continue;
    run.log.warn(`${name}: could not write its metadata (${written.error}) — not sent`);
    keptBack.push({ name, ok: false, reasonCode: 'metadata', reason: METADATA_WRITE_REASON });
  }
  return keptBack;
}
