import { setMaxListeners } from 'node:events';
import { access, constants } from 'node:fs/promises';
import { errorText } from '../../../../lib/error-text';
import { FILE_LEFT_TEXT, hasLeft } from '../../../../services/storage/moved-files';
import { localFileSize } from '../../../core/untracked/files';
import { createUnfinishedCheck, UNFINISHED_TEXT } from '../../../transfer/unfinished-files';
import { type Progress, stoppingLine, uploadingLine } from '../../events';
import { log } from '../../log';
import type { TokenRecord, TokenSource } from '../session-token';
import { createPortalAdmission, type PortalAdmission } from './admission';
import { postFile } from './request';
import {
  DEPOSITPHOTOS_PORTAL_CONCURRENCY,
  DEPOSITPHOTOS_PORTAL_PHOTO_MAX_BYTES,
  DEPOSITPHOTOS_PORTAL_VIDEO_MAX_BYTES,
  type FailureCause,
  HALT_REASONS,
  type HaltCause,
  megabytes,
  type PortalUploadFailure,
  type PortalUploadResult,
  portalUploadType,
} from './rules';
import { createPortalTokens, type PortalTokens } from './tokens';

interface UploadFile {
  name: string;
  absPath: string;
}

interface PortalUploadDeps {
  tokens: TokenSource;
  userAgent: string;
  signal: AbortSignal;
  onProgress(progress: Progress): void;
  /** Before the first byte of each file. */
  onPosting?(name: string): void;
  /** As each file settles. */
  onResult?(result: PortalUploadResult): void;
  post?: typeof postFile;
  readableSize?: typeof readableSize;
}

/** What the files of one call share. */
interface Call {
  deps: PortalUploadDeps;
  admission: PortalAdmission;
  tokens: PortalTokens;
  leftToPost: number;
  isUnfinished: ReturnType<typeof createUnfinishedCheck>;
}

/** One result for each file, in their order. A stop keeps files from starting, and cuts none off. */
export async function uploadViaPortal(
  files: readonly UploadFile[],
  deps: PortalUploadDeps,
): Promise<PortalUploadResult[]> {
  const { signal, onProgress, onResult } = deps;
  const total = files.length;
  const [admission, tokens] = [createPortalAdmission(), createPortalTokens(deps.tokens)];
  const isUnfinished = createUnfinishedCheck(files.map(({ absPath }) => absPath));
  const call: Call = { deps, admission, tokens, leftToPost: total, isUnfinished };
  const queue = [...files.entries()];
  const results: PortalUploadResult[] = [];
  let settled = 0;

  function tellNext(): void {
    if (settled < total && !signal.aborted) onProgress(uploadingLine(settled + 1, total));
  }

  function settle(index: number, result: PortalUploadResult): void {
    admission.pass(index);
    if (!result.ok && !result.posted) {
      call.leftToPost--;
      if (!(result.cause in HALT_REASONS))
        log().info(`website upload ${result.name} not sent: ${result.reason}`);
    }
    results[index] = result;
    settled++;
    onResult?.(result);
    tellNext();
  }

  function onStop(): void {
    onProgress(stoppingLine(admission.inFlight()));
    for (const [index, { name }] of queue.splice(0)) settle(index, halted(name, 'stopped'));
  }

  async function work(): Promise<void> {
    for (let next = queue.shift(); next; next = queue.shift())
      settle(next[0], await uploadOne(call, ...next));
  }

  // Every worker that waits for room listens, and Node takes more than ten listeners for a leak.
  setMaxListeners(0, signal);
  signal.addEventListener('abort', onStop);
  try {
    if (total > 0 && !signal.aborted) await tokens.start();
    tellNext();
    await Promise.all(Array.from({ length: DEPOSITPHOTOS_PORTAL_CONCURRENCY }, work));
    await tokens.busy();
    return results;
  } finally {
    signal.removeEventListener('abort', onStop);
  }
}

async function uploadOne(call: Call, index: number, file: UploadFile): Promise<PortalUploadResult> {
  const { deps, admission, tokens } = call;
  const { signal } = deps;
  const { name } = file;
  const haltCause = (): HaltCause | undefined =>
    signal.aborted ? 'stopped' : (tokens.halted() ?? (admission.halted() ? 'tooSlow' : undefined));

  const type = portalUploadType(name);
  if (!type && !signal.aborted)
    return notPosted(name, 'type', 'a type the Depositphotos website does not take');
  if (!type || haltCause()) return halted(name, haltCause() ?? 'stopped');

  let size: number;
  try {
    size = await (deps.readableSize ?? readableSize)(file.absPath);
  } catch (error) {
    return notPosted(name, 'local', `the local file could not be read (${errorText(error)})`);
  }
  const cap = type === 'photo' ? DEPOSITPHOTOS_PORTAL_PHOTO_MAX_BYTES : DEPOSITPHOTOS_PORTAL_VIDEO_MAX_BYTES;
  if (size > cap) {
    return notPosted(
      name,
      'size',
      `larger than the Depositphotos website takes for a ${type} (${megabytes(cap)} MB)`,
    );
  }

  const itsTurn = async () => {
    while (!haltCause() && (tokens.busy() || !admission.fits(index, size)))
      await (tokens.busy() ?? admission.wait(signal));
  };
  await itsTurn();
  // That can take hours, and a clip may be exported anew meanwhile.
  if (await call.isUnfinished(file.absPath)) return notPosted(name, 'unfinished', UNFINISHED_TEXT);
  await itsTurn();
  if (hasLeft('depositphotos', file.absPath)) return notPosted(name, 'local', FILE_LEFT_TEXT);
  // Nothing waits from here to the request: a stop comes either before this, or finds the file on its way.
  const record = haltCause() ? undefined : tokens.take();
  return record ? send(call, index, { ...file, size }, record) : halted(name, haltCause() ?? 'noToken');
}

async function send(
  call: Call,
  index: number,
  file: UploadFile & { size: number },
  record: TokenRecord,
): Promise<PortalUploadResult> {
  const { deps, admission, tokens } = call;
  const { name, size } = file;
  const flight = admission.enter(index, size);
  const start = Date.now();
  call.leftToPost--;
  deps.onPosting?.(name);
  const answer = await (deps.post ?? postFile)({ ...file, token: record.token, userAgent: deps.userAgent });

  if ('itemId' in answer) {
    const seconds = ((Date.now() - start) / 1000).toFixed(1);
    admission.leave(flight, 'ok');
    tokens.succeeded();
    log().info(`website upload ${name} → item ${answer.itemId} (${megabytes(size)} MB, ${seconds} s)`);
    return { name, ok: true, itemId: answer.itemId };
  }

  const isTimeout = answer.cause === 'timeout';
  const verdict = admission.leave(flight, isTimeout ? 'timeout' : 'failed');
  log().warn(`website upload ${name} failed: ${answer.reason}`);
  if (verdict === 'halved') {
    log().warn(
      `website upload ${name} timed out — at most ${admission.limit()} uploads at a time from now on`,
    );
  } else if (verdict === 'halted') {
    log().warn(
      `website upload: ${name} timed out and no upload has finished since the last reduction — nothing more is sent through the Depositphotos website`,
    );
  }
  // A time-out is the link's fault, not the token's.
  if (!isTimeout) tokens.failed(record, answer.cause === 'rejected' && call.leftToPost > 0);
  return { name, ok: false, posted: true, ...answer };
}

async function readableSize(path: string): Promise<number> {
  await access(path, constants.R_OK);
  return localFileSize(path);
}

function notPosted(name: string, cause: FailureCause, reason: string): PortalUploadFailure {
  return { name, ok: false, posted: false, cause, reason };
}

function halted(name: string, cause: HaltCause): PortalUploadFailure {
  return notPosted(name, cause, HALT_REASONS[cause]);
}
