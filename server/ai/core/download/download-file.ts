import { mkdir, open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorText } from '../../../lib/error-text';
import { type HttpAnswer, httpRequest } from '../../../lib/http-client';
import { fileSize } from './disk';

interface DownloadProgress {
  /** Bytes in the file, those of an earlier attempt included. */
  completed: number;
  /** The size of the whole file, when the other side tells it. */
  total?: number;
  /** The other side could not continue the earlier attempt and sends everything again. */
  restarted: boolean;
}

interface DownloadOptions {
  signal?: AbortSignal;
  /** Refuses a plain-HTTP address, and a redirect to one. */
  httpsOnly?: boolean;
  /** Continues what the file already holds, and keeps it after a failure. Otherwise a failure leaves no file. */
  resume?: boolean;
  /** Told before the file is touched. What it throws ends the download and reaches the caller as it is. */
  onStart?: (progress: DownloadProgress) => void;
  /** Told after each chunk. */
  onProgress?: (progress: DownloadProgress) => void;
}

/** Its message is fit for the user. */
export class DownloadFailure extends Error {
  constructor(
    /** "body": the transfer had begun, and the connection, the disk or a stop ended it. */
    readonly stage: 'request' | 'body',
    message: string,
    cause?: unknown,
  ) {
    super(message, { cause });
    this.name = 'DownloadFailure';
  }
}

/** Streams an address into a file, whose folder is made if need be. The file is closed however it ends. */
export async function downloadTo(
  url: string,
  path: string,
  { signal, httpsOnly = false, resume = false, onStart, onProgress }: DownloadOptions = {},
): Promise<DownloadProgress> {
  if (httpsOnly && !isHttps(url)) throw new DownloadFailure('request', `Refusing a non-https URL: ${url}`);
  const held = resume ? ((await fileSize(path)) ?? 0) : 0;
  const answer = await ask(url, { signal, headers: held > 0 ? { Range: `bytes=${held}-` } : {} });
  try {
    if (httpsOnly && !isHttps(answer.url)) {
      throw new DownloadFailure('request', `Redirect downgraded to http: ${answer.url}`);
    }
    if (!answer.ok || answer.status === 204) {
      throw new DownloadFailure('request', `Download failed: HTTP ${answer.status}`);
    }
    const completed = answer.status === 206 ? held : 0;
    const length = lengthOf(answer);
    const start = { completed, total: length && completed + length, restarted: completed < held };
    onStart?.(start);
    await mkdir(dirname(path), { recursive: true });
    return await receive(answer, path, start, onProgress).catch(async (error: unknown) => {
      if (!resume) await rm(path, { force: true });
      throw new DownloadFailure('body', `Download interrupted: ${errorText(error)}`, error);
    });
  } finally {
    answer.body.destroy();
  }
}

/** The size of what an address would send, when it says so. Never fails: the download will tell what is wrong. */
export async function announcedSize(url: string, signal?: AbortSignal): Promise<number | undefined> {
  const answer = await ask(url, { method: 'HEAD', signal }).catch(() => undefined);
  answer?.body.destroy();
  return answer?.ok ? lengthOf(answer) : undefined;
}

export function isHttps(url: string): boolean {
  return url.startsWith('https:');
}

async function ask(...request: Parameters<typeof httpRequest>): Promise<HttpAnswer> {
  try {
    const answer = await httpRequest(...request);
    // A body may break before anybody reads it. The reader still learns of it.
    answer.body.on('error', () => {});
    return answer;
  } catch (error) {
    throw new DownloadFailure('request', `Download failed: ${errorText(error)}`, error);
  }
}

function lengthOf({ headers }: HttpAnswer): number | undefined {
  const length = Number(headers['content-length']);
  return length > 0 ? length : undefined;
}

async function receive(
  { body }: HttpAnswer,
  path: string,
  start: DownloadProgress,
  onProgress: DownloadOptions['onProgress'],
): Promise<DownloadProgress> {
  let progress = start;
  const file = await open(path, start.completed > 0 ? 'a' : 'w');
  try {
    for await (const chunk of body as AsyncIterable<Buffer>) {
      // Unlike `write`, this goes on until the whole chunk is written or the disk refuses.
      await file.writeFile(chunk);
      progress = { ...progress, completed: progress.completed + chunk.length };
      onProgress?.(progress);
    }
    return progress;
  } finally {
    await file.close();
  }
}
