import { join } from 'node:path';
import { isRecord } from '../../../../common/json';
import { sha256File } from '../../../lib/file-hash';
import { textOf } from '../../../lib/http/request-values';
import { DownloadFailure, downloadTo } from '../../core/download/download-file';
import { PINNED_LLAMACPP_TAG } from '../runtime';
import { lookUp, type ReportProgress } from './fetching';
import { LlamacppProvisionError } from './provision-error';

export interface ReleaseHosts {
  api: string;
  downloads: string;
}

export interface ReleaseAsset {
  name: string;
  size: number;
  /** "sha256:" and 64 digits. */
  digest: string | null;
}

export const RELEASE_HOSTS: ReleaseHosts = { api: 'https://api.github.com', downloads: 'https://github.com' };

/** The archives of the pinned release, by name. */
export async function fetchReleaseAssets(
  hosts: ReleaseHosts,
  signal?: AbortSignal,
): Promise<Map<string, ReleaseAsset>> {
  const url = `${hosts.api}/repos/ggml-org/llama.cpp/releases/tags/${PINNED_LLAMACPP_TAG}`;
  const release = await lookUp('Release', url, {
    headers: { Accept: 'application/vnd.github+json' },
    signal,
  });
  const listed = isRecord(release) && Array.isArray(release.assets) ? release.assets.filter(isRecord) : [];
  const assets = listed.map(({ name, size, digest }) => ({
    name: textOf(name),
    size: Number(size) || 0,
    digest: textOf(digest) || null,
  }));
  return new Map(assets.map((asset) => [asset.name, asset]));
}

/** Downloads an archive into the directory, and gives its path once its digest is the published one. */
export async function fetchVerifiedArchive(
  { name, digest }: ReleaseAsset,
  directory: string,
  { hosts, report, signal }: { hosts: ReleaseHosts; report: ReportProgress; signal?: AbortSignal },
): Promise<string> {
  const path = join(directory, name);
  const url = `${hosts.downloads}/ggml-org/llama.cpp/releases/download/${PINNED_LLAMACPP_TAG}/${name}`;
  await downloadTo(url, path, {
    signal,
    httpsOnly: true,
    onProgress: ({ completed, total }) => report({ phase: 'download', file: name, completed, total }),
  }).catch((error: unknown) => {
    throw error instanceof DownloadFailure ? new LlamacppProvisionError('download', error.message) : error;
  });

  report({ phase: 'verify', file: name });
  if (!digest) throw new LlamacppProvisionError('checksum', `No digest published for ${name}`);
  if ((await sha256File(path)) !== digest.toLowerCase().replace(/^sha256:/, '')) {
    throw new LlamacppProvisionError('checksum', `Digest mismatch for ${name}`);
  }
  return path;
}
