import { ServerError, sendRequest } from '../client/api';
import { readEventStream } from '../client/event-stream';
import { asFileWork } from '../files/file-work';

interface DownloadOptions<Frame> {
  body?: object;
  signal?: AbortSignal;
  /** Gets the last frame too. */
  onFrame: (frame: Frame) => void;
}

/**
 * Starts a download on the server and follows it to its last frame, which tells the outcome. Rejects when the
 * route refuses, and when the stream breaks off: neither means that anything has arrived.
 */
export function followDownload<Frame extends { done: boolean }>(
  path: string,
  options: DownloadOptions<Frame>,
): Promise<Frame> {
  return asFileWork(download(path, options));
}

async function download<Frame extends { done: boolean }>(
  path: string,
  { body, signal = new AbortController().signal, onFrame }: DownloadOptions<Frame>,
): Promise<Frame> {
  const response = await sendRequest(path, { method: 'POST', body, signal });
  const { ok, status } = response;
  if (!ok || !response.body) {
    throw new ServerError({ ok, status, body: await response.json().catch(() => null) }, `HTTP ${status}`);
  }
  let last: Frame | undefined;
  await readEventStream<Frame>(response.body.getReader(), signal, (frame) => {
    if (last || signal.aborted) return;
    if (frame.done) last = frame;
    onFrame(frame);
  });
  signal.throwIfAborted();
  // As `fetch` itself reports a lost connection, and so worded as one.
  if (!last) throw new TypeError('The download was interrupted');
  return last;
}

interface ByteProgress {
  completed?: number;
  total?: number;
}

/** From 0 to 1; null while it is not known. */
export function shareDone(progress: ByteProgress | null): number | null {
  return progress?.total && progress.completed !== undefined ? progress.completed / progress.total : null;
}

export function formatGigabytes(bytes: number): string {
  return `${(bytes / 1e9).toFixed(2)} GB`;
}
