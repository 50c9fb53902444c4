/* How the bytes get to Adobe: by SFTP, or through the portal's own file chooser. */
import { basename } from 'node:path';
import type { CutFile } from '../../../../common/agencies/deliveries/destinations';
import type { FailureReason } from '../../../../common/jobs/failure-reasons';
import { clockTime } from '../../../../common/local-time';
import { withoutUpdates } from '../../../services/metadata/embedded/file-updates';
import { getSetting, wordMissing } from '../../../services/storage/settings';
import { describeFailureForFeed } from '../../core/failure-reason-text';
import { notUploadedText, type OnLeftOut, stillThere } from '../../core/files/gone-files';
import { emitBrowser, emitFile, emitNews, emitStage, emitUploadCounts } from '../../core/run-voice';
import {
  isRemembered,
  overdueAmong,
  recordLeaving,
  rememberedUntil,
  settle,
} from '../../core/same-name/portal-session-memory';
import { sameNameKey } from '../../core/same-name/same-name-guard';
import { ADOBE_SFTP_CONFIG, uploadViaSftp } from '../../transfer/sftp/sftp-uploader';
import { adobeSftpConnectFailure, neverConnected } from '../../transfer/transfer-login-errors';
import { DEFAULT_CONCURRENCY, type UploadProgress } from '../../transfer/upload-contract';
import { uploadViaBrowser } from '../portal/page/chooser-upload';
import { type AdobeRun, type Chunk, log, logError, type Route } from './context';
import { adobeSftpStopLines } from './refusals';

const DEFAULT_INGEST_SECONDS = 30;

/** Fails for SFTP without a login, before any browser opens. */
export function chooseRoute(): Route {
  if (getSetting('adobeBrowserUpload') === 'true') return { by: 'chooser' };
  const [username, password] = [getSetting('adobestock_sftp_user'), getSetting('adobestock_sftp_pass')];
  if (!username || !password) {
    logError('missing SFTP credentials');
    throw new Error(
      wordMissing('adobestock_sftp_pass', 'Missing SFTP credentials. Set in Settings or env vars.'),
    );
  }
  return {
    by: 'sftp',
    config: { ...ADOBE_SFTP_CONFIG, username, password },
    workers: wholeSetting('adobeMaxFtpUpload') || DEFAULT_CONCURRENCY,
    ingestSeconds: wholeSetting('adobeSftpIngestDelay') ?? DEFAULT_INGEST_SECONDS,
  };
}

export interface Delivery {
  /** All but those that surely did not arrive, for which nobody must wait. A slow one may still turn up. */
  metas: Chunk['metas'];
  /** The names that may have landed twice. */
  sentAgain: ReadonlySet<string>;
}

interface Told {
  /** Not as a whole. */
  notSent(name: string, detail?: string): void;
  mayArrive(name: string, reason: FailureReason): void;
  sentAgain(name: string): void;
}

/** `failures` is told why each file that did not get there failed. */
export async function deliver(
  run: AdobeRun,
  chunk: Chunk,
  failures: Map<string, FailureReason>,
): Promise<Delivery> {
  const { emit, route } = run;
  const absent = new Set<string>();
  const names = chunk.metas.map(({ file }) => file);
  const sentAgain = new Set(overdueAmong('adobe', names));
  // What a stop cuts off has not failed.
  const fail = (name: string, reason: FailureReason) => {
    if (!run.signal.aborted) failures.set(name, reason);
  };
  const told: Told = {
    notSent(name, detail) {
      absent.add(name);
      fail(name, { kind: 'upload-failed', detail });
    },
    mayArrive: fail,
    sentAgain: (name) => sentAgain.add(name),
  };
  const onLeftOut: OnLeftOut = (path, reason) => {
    told.notSent(basename(path), reason);
    emitFile(emit, basename(path), 'error', { error: notUploadedText(reason) });
  };
  const paths = await stillThere(
    'adobe',
    chunk.metas.map(({ absPath }) => absPath),
    onLeftOut,
  );
  if (paths.length > 0) {
    const how = route.by === 'sftp' ? 'SFTP' : 'browser';
    emitStage(emit, 'uploading', `${chunk.label}: Uploading ${paths.length} files via ${how}…`);
    const arrived = await (route.by === 'sftp'
      ? bySftp(run, paths, route, told)
      : byChooser(run, paths, onLeftOut, told));
    run.summary.uploaded += arrived.length;
  }
  // After a stop nobody has looked.
  if (!run.signal.aborted)
    for (const [name, reason] of failures) {
      const hope = absent.has(name) ? '' : ' — waiting in case it still arrives';
      emitBrowser(emit, `${chunk.label}: ${name}: ${describeFailureForFeed(reason, 'Adobe Stock')}${hope}`);
    }
  return { metas: chunk.metas.filter(({ file }) => !absent.has(file)), sentAgain };
}

async function byChooser(
  { session, signal, emit, onStep }: AdobeRun,
  paths: string[],
  onLeftOut: OnLeftOut,
  { mayArrive }: Told,
): Promise<string[]> {
  const leftOut = new Set<string>();
  const upload = () =>
    uploadViaBrowser({
      page: session.page,
      paths,
      signal,
      onStep,
      onLeftOut: (path, reason) => {
        leftOut.add(basename(path));
        onLeftOut(path, reason);
      },
      onLeaving: (leaving) => {
        // Nobody is told when each is through.
        for (const path of leaving) recordLeaving('adobe', path, sameNameKey, true);
      },
      onProgress: (progress) => emitNews(emit, { type: 'pipeline:upload-progress', ...progress }),
    });
  const { uploaded, failed } = await withoutUpdates(paths, signal, upload);
  for (const name of uploaded) emitFile(emit, name, 'uploaded');
  for (const name of failed) {
    if (leftOut.has(name) || signal.aborted) continue;
    mayArrive(name, { kind: 'never-rendered' });
    emitFile(emit, name, 'error', { error: 'Did not appear on portal' });
  }
  return uploaded;
}

async function bySftp(
  { signal, emit }: AdobeRun,
  paths: string[],
  route: Extract<Route, { by: 'sftp' }>,
  { notSent, mayArrive, sentAgain }: Told,
): Promise<string[]> {
  const counts = { total: paths.length, succeeded: 0, failed: 0 };
  const onProgress = ({ fileName, status, attempt, error, ...trace }: UploadProgress) => {
    const path = paths.find((path) => basename(path) === fileName);
    if (path && status !== 'error') recordLeaving('adobe', path, sameNameKey, status === 'completed');
    if (trace.wasSentAgain) sentAgain(fileName);
    if (status === 'completed') counts.succeeded++;
    if (status === 'error') {
      counts.failed++;
      // Otherwise a part of it may turn up under its name.
      if (!trace.wroteRemote || trace.wasRefused) settle('adobe', [fileName]);
      if (trace.mayHaveArrived) mayArrive(fileName, { kind: 'upload-failed', detail: error });
      else notSent(fileName, error);
    }
    emitFile(emit, fileName, status === 'completed' ? 'uploaded' : status, { attempt, error });
    emitUploadCounts(emit, counts);
  };
  const result = await uploadViaSftp(route.config, paths, onProgress, {
    concurrency: route.workers,
    signal,
    holder: 'adobe',
  });
  const cut = result.cut ?? [];
  for (const line of [...adobeSftpStopLines(cut), ...sendableLine(cut)]) {
    emitStage(emit, 'uploading', line);
    log(line);
  }
  if (neverConnected(result, { attempted: paths.length, aborted: signal.aborted }))
    throw new Error(adobeSftpConnectFailure(result.connectError));
  return result.succeeded;
}

/** The next run waits for parts that may still turn up under their names. */
function sendableLine(cut: readonly CutFile[]): string[] {
  const awaited = cut.filter(({ name }) => isRemembered('adobe', name));
  const last = awaited
    .flatMap(({ name }) => rememberedUntil('adobe', name) ?? [])
    .sort()
    .at(-1);
  return last ? [`What was cut off can be sent again from ${clockTime(new Date(last)).slice(0, 5)} on`] : [];
}

function wholeSetting(key: string): number | undefined {
  const text = getSetting(key)?.trim() ?? '';
  return /^\d+$/.test(text) ? Number(text) : undefined;
}
