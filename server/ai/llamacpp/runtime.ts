import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Backend, RuntimeState } from '../../../common/ai/llamacpp';
import { parseRecord } from '../../../common/json';
import { getAppDataDir } from '../../lib/app-data-dir';
import { sha256File } from '../../lib/file-hash';

/** The one release that Corvalo was tried with. The latest is never looked up. */
export const PINNED_LLAMACPP_TAG = 'b10356';

/** Written last, so it marks a finished installation. It tells of damage; it is no guard against tampering. */
export interface RuntimeManifest {
  tag: string;
  asset: string;
  backend: Backend;
  serverSha256: string;
  totalVramMiB: number | null;
  freeVramMiBAtProvision: number | null;
}

/** Without its library the server falls back to the CPU in silence, and would get a GPU's time limits. */
const BACKEND_LIBRARY: Partial<Record<Backend, string>> = {
  CUDA: 'ggml-cuda.dll',
  Vulkan: 'ggml-vulkan.dll',
};

function runtimeDirGlobPrefix(): string {
  return join(getAppDataDir(), `llamacpp-${PINNED_LLAMACPP_TAG}-`);
}

/** One for each release archive, so that the libraries of two backends never mix. */
export function pinnedLlamacppDir(asset: string): string {
  return runtimeDirGlobPrefix() + asset;
}

export function llamacppBinaryPath(asset: string, platform: NodeJS.Platform = process.platform): string {
  return join(pinnedLlamacppDir(asset), platform === 'win32' ? 'llama-server.exe' : 'llama-server');
}

/** The assets that have a directory, finished or abandoned. */
export function assetsOnDisk(): string[] {
  const prefix = basename(runtimeDirGlobPrefix());
  try {
    return readdirSync(getAppDataDir())
      .filter((name) => name.startsWith(prefix))
      .map((name) => name.slice(prefix.length));
  } catch {
    return [];
  }
}

/** Looks at the disk at every call. Never fails. */
export function readRuntimeState(): RuntimeState {
  const tag = PINNED_LLAMACPP_TAG;
  for (const asset of assetsOnDisk()) {
    const manifest = readRuntimeManifest(asset);
    if (!manifest || !existsSync(llamacppBinaryPath(asset))) continue;
    return {
      installed: true,
      tag,
      asset,
      backend: manifest.backend ?? null,
      totalVramMiB: manifest.totalVramMiB ?? null,
      freeVramMiB: manifest.freeVramMiBAtProvision ?? null,
    };
  }
  return { installed: false, tag, asset: null, backend: null, totalVramMiB: null, freeVramMiB: null };
}

export function readRuntimeManifest(asset: string): RuntimeManifest | null {
  try {
    return (parseRecord(readFileSync(manifestPath(asset), 'utf8')) as RuntimeManifest | undefined) ?? null;
  } catch {
    return null;
  }
}

export function writeRuntimeManifest(manifest: RuntimeManifest): void {
  writeFileSync(manifestPath(manifest.asset), JSON.stringify(manifest, null, 2));
}

/** Whether the runtime is still what was installed. Never fails. */
export async function verifyRuntimeManifest(asset: string): Promise<boolean> {
  const manifest = readRuntimeManifest(asset);
  if (!manifest) return false;
  const library = BACKEND_LIBRARY[manifest.backend];
  if (library && !existsSync(join(pinnedLlamacppDir(asset), library))) return false;
  return sha256File(llamacppBinaryPath(asset)).then(
    (digest) => digest === manifest.serverSha256,
    () => false,
  );
}

function manifestPath(asset: string): string {
  return join(pinnedLlamacppDir(asset), 'runtime-manifest.json');
}
