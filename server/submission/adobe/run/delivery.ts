/* How the bytes get to Adobe: by SFTP, or through the portal's own file chooser. */
import { basename } from 'node:path';
import { getSetting } from '../../../services/storage/settings';
import { FILE_GONE_TEXT, stillThere } from '../../core/files/gone-files';
import { emitFile, emitNews, emitStage } from '../../core/run-voice';
import { recordLeaving, settle } from '../../core/same-name/portal-session-memory';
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
    throw new Error('Missing SFTP credentials. Set in Settings or env vars.');
  }
  return {
    by: 'sftp',
    config: { ...ADOBE_SFTP_CONFIG, username, password },
    workers: wholeSetting('adobeMaxFtpUpload') || DEFAULT_CONCURRENCY,
    ingestSeconds: wholeSetting('adobeSftpIngestDelay') ?? DEFAULT_INGEST_SECONDS,
  };
}

interface Delivery {
  /** The names that were sent and did not get there. They stay in the chunk: a slow one may still turn up. */
  undelivered: string[];
  /** The chunk's files without those that were gone from the disk, for which nobody must wait. */
  sent: Chunk['metas'];
}

export async function deliver(run: AdobeRun, planned: Chunk): Promise<Delivery> {
  const { route } = run;
  const gone = new Set<string>();
  const onGone = (path: string) => {
    gone.add(basename(path));
    // Nothing of it is on its way, so it may be sent at once from another folder.
    settle('adobe', [basename(path)]);
    log(`${planned.label}: ${basename(path)} is gone from the disk`);
    emitFile(run.emit, basename(path), 'error', { error: FILE_GONE_TEXT });
  };
  const left = () => planned.metas.filter(({ absPath }) => !gone.has(basename(absPath)));
  await stillThere(
    'adobe',
    planned.metas.map(({ absPath }) => absPath),
    onGone,
  );
  const chunk = { ...planned, metas: left() };
  if (chunk.metas.length === 0) return { undelivered: [], sent: [] };

  const how = route.by === 'sftp' ? 'SFTP' : 'browser';
  emitStage(run.emit, 'uploading', `${chunk.label}: Uploading ${chunk.metas.length} files via ${how}…`);
  const { succeeded, failed } = await (route.by === 'sftp'
    ? bySftp(run, chunk, route)
    : byChooser(run, chunk, onGone));
  run.summary.uploaded += succeeded.length;
  const undelivered = failed.filter((name) => !gone.has(name));
  // After a stop nobody has looked.
  if (route.by === 'chooser' && !run.signal.aborted)
    for (const name of undelivered) emitFile(run.emit, name, 'error', { error: 'Did not appear on portal' });
  return { undelivered, sent: left() };
}

async function byChooser(
  { session, signal, emit, onStep }: AdobeRun,
  { metas }: Chunk,
  onGone: (path: string) => void,
) {
  const { uploaded: succeeded, failed } = await uploadViaBrowser({
    page: session.page,
    paths: metas.map(({ absPath }) => absPath),
    signal,
    onStep,
    onGone,
    onChoosing: (paths) => {
      for (const path of paths) recordLeaving('adobe', path);
    },
    onProgress: (progress) => emitNews(emit, { type: 'pipeline:upload-progress', ...progress }),
  });
  for (const name of succeeded) emitFile(emit, name, 'uploaded');
  return { succeeded, failed };
}

async function bySftp({ signal, emit }: AdobeRun, { metas }: Chunk, route: Extract<Route, { by: 'sftp' }>) {
  const counts = { total: metas.length, succeeded: 0, failed: 0 };
  const onProgress = ({ fileName, status, attempt, error }: UploadProgress) => {
    const path = metas.find(({ file }) => file === fileName)?.absPath;
    if (path && status !== 'error') recordLeaving('adobe', path);
    if (status === 'completed') counts.succeeded++;
    if (status === 'error') counts.failed++;
    emitFile(emit, fileName, status === 'completed' ? 'uploaded' : status, { attempt, error });
    emitNews(emit, {
      type: 'pipeline:upload-progress',
      completed: counts.succeeded + counts.failed,
      ...counts,
    });
  };
  const paths = metas.map(({ absPath }) => absPath);
  const result = await uploadViaSftp(route.config, paths, onProgress, {
    concurrency: route.workers,
    signal,
    holder: 'adobe',
  });
  for (const line of adobeSftpStopLines(result.cut ?? [])) {
    emitStage(emit, 'uploading', line);
    log(line);
  }
  if (!neverConnected(result, { attempted: paths.length, aborted: signal.aborted })) return result;
  // Nothing moved, so these names may be sent again as soon as the login is right.
  const names = metas.map(({ file }) => file);
  settle('adobe', names);
  throw new Error(adobeSftpConnectFailure(result.connectError));
}

function wholeSetting(key: string): number | undefined {
  const text = getSetting(key)?.trim() ?? '';
  return /^\d+$/.test(text) ? Number(text) : undefined;
}
