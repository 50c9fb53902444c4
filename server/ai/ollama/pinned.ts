/* The Ollama that Corvalo keeps for itself. It is downloaded only when the user asks for it. */
import { existsSync } from 'node:fs';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import {
  PINNED_OLLAMA_VERSION,
  type PinnedFailureReason,
  type PinnedProgress,
} from '../../../common/ai/ollama';
import { errorText } from '../../lib/error-text';
import { sha256File } from '../../lib/file-hash';
import { httpRequest } from '../../lib/http-client';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { createKeyedQueue } from '../../lib/turns/one-flight';
import {
  BYTES_PER_GB,
  freeSpaceBytes,
  removeDirWithRetry,
  stagingDirOf,
  swapInStaged,
} from '../core/download/disk';
import { announcedSize, DownloadFailure, downloadTo } from '../core/download/download-file';
import { NO_EXTRACTOR, unpackArchive } from '../core/download/unpack';
import { pinnedOllamaBinaryPath, pinnedOllamaDir } from './runtime';

const RELEASE_URL = `https://github.com/ollama/ollama/releases/download/v${PINNED_OLLAMA_VERSION}`;
const ARCHIVES: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'ollama-windows-amd64.zip',
  darwin: 'ollama-darwin.tgz',
};
const CHECKSUM_TIMEOUT_MS = 60_000;

export class PinnedProvisionError extends Error {
  constructor(
    readonly reason: PinnedFailureReason,
    message: string,
  ) {
    super(message);
    this.name = 'PinnedProvisionError';
  }
}

export interface PinnedOptions {
  signal?: AbortSignal;
  platform?: NodeJS.Platform;
  releaseUrl?: string;
}

type Report = (progress: PinnedProgress) => void;

/** Two at once would write the same archive. The second finds the work done. */
const turns = createKeyedQueue();

export function provisionPinnedOllama(report: Report = () => {}, options: PinnedOptions = {}): Promise<void> {
  return turns.run('provision', () => provision(report, options));
}

export function isPinnedProvisioned(platform = process.platform): boolean {
  return existsSync(pinnedOllamaBinaryPath(platform));
}

/** The server has to be stopped before. */
export async function removePinnedOllama(): Promise<void> {
  await removeDirWithRetry(pinnedOllamaDir());
  await removeDirWithRetry(stagingDirOf(pinnedOllamaDir()));
}

export function pinnedAsset(platform = process.platform, releaseUrl = RELEASE_URL) {
  const name = ARCHIVES[platform];
  return name ? { name, url: `${releaseUrl}/${name}` } : undefined;
}

export function parseSha256(list: string, archiveName: string): string | undefined {
  for (const line of list.split('\n')) {
    const [, digest, name] = /^([\da-f]{64})\s+\*?(.+)$/i.exec(line.trim()) ?? [];
    if (name?.trim().split(/[\\/]/).at(-1) === archiveName) return digest?.toLowerCase();
  }
  return undefined;
}

async function provision(report: Report, options: PinnedOptions): Promise<void> {
  const { signal, platform = process.platform, releaseUrl = RELEASE_URL } = options;
  if (isPinnedProvisioned(platform)) return;
  const asset = pinnedAsset(platform, releaseUrl);
  if (!asset)
    throw new PinnedProvisionError('unsupported-os', `No pinned Ollama asset for platform ${platform}.`);

  // The program counts as installed once its file exists, so that file gets its place last.
  const directory = pinnedOllamaDir();
  const staging = stagingDirOf(directory);
  const archive = join(staging, asset.name);
  await removeDirWithRetry(staging);
  await mkdir(staging, { recursive: true });
  try {
    await download(asset.url, archive, staging, report, signal);
    report({ phase: 'verify' });
    await verify(archive, releaseUrl, signal);
    report({ phase: 'extract' });
    await extract(archive, staging, platform);
    await swapInStaged(directory);
  } catch (error) {
    await removeDirWithRetry(staging).catch(() => {});
    throw error;
  }
  debugLog('ai', `[pinned-ollama] provisioned v${PINNED_OLLAMA_VERSION} at ${directory}`);
}

async function download(
  url: string,
  archive: string,
  directory: string,
  report: Report,
  signal?: AbortSignal,
) {
  // Room for the archive and for what is in it.
  const needed = 2 * ((await announcedSize(url, signal)) ?? 0);
  if ((await freeSpaceBytes(directory)) < needed) {
    const gigabytes = Math.ceil(needed / BYTES_PER_GB);
    throw new PinnedProvisionError('disk-space', `Not enough free disk space — need ~${gigabytes} GB free.`);
  }
  await downloadTo(url, archive, {
    signal,
    onProgress: ({ completed, total }) => report({ phase: 'download', completed, total }),
  }).catch((error: unknown) => {
    throw error instanceof DownloadFailure ? new PinnedProvisionError('download', error.message) : error;
  });
}

async function verify(archive: string, releaseUrl: string, signal?: AbortSignal): Promise<void> {
  const expected = await httpRequest(`${releaseUrl}/sha256sum.txt`, {
    signal,
    timeoutMs: CHECKSUM_TIMEOUT_MS,
  })
    .then(async (answer) => {
      const list = await answer.text();
      return answer.ok ? parseSha256(list, basename(archive)) : undefined;
    })
    .catch(() => undefined);
  if (!expected) throw new PinnedProvisionError('checksum', 'Could not fetch the expected checksum.');
  const actual = await sha256File(archive);
  if (actual === expected) return;
  throw new PinnedProvisionError(
    'checksum',
    `Checksum mismatch (expected ${expected.slice(0, 12)}…, got ${actual.slice(0, 12)}…).`,
  );
}

async function extract(archive: string, directory: string, platform: NodeJS.Platform): Promise<void> {
  if (!(await unpackArchive(archive, directory, platform)))
    throw new PinnedProvisionError('extract', NO_EXTRACTOR);
  await rm(archive);
  const program = join(directory, basename(pinnedOllamaBinaryPath(platform)));
  if (!existsSync(program)) {
    throw new PinnedProvisionError(
      'extract',
      'Extraction completed but the ollama binary was not found in the expected location.',
    );
  }
  if (platform === 'win32') return;
  await chmod(program, 0o755).catch((error) =>
    debugError('ai', `[pinned-ollama] chmod failed: ${errorText(error)}`),
  );
}
