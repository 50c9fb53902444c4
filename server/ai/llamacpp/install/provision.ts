import { chmod, mkdir, rm } from 'node:fs/promises';
import type { ProvisionResult } from '../../../../common/ai/llamacpp';
import { getAppDataDir } from '../../../lib/app-data-dir';
import { errorText } from '../../../lib/error-text';
import { sha256File } from '../../../lib/file-hash';
import { getLogger } from '../../../lib/logger/registry';
import { removeDirWithRetry, stagingDirOf, swapInStaged } from '../../core/download/disk';
import { assertPresetSafePath } from '../preset';
import { readProcessRecord } from '../process-record';
import { stopOurSpawnedLlamacpp } from '../router';
import {
  assetsOnDisk,
  llamacppBinaryPath,
  PINNED_LLAMACPP_TAG,
  pinnedLlamacppDir,
  writeRuntimeManifest,
} from '../runtime';
import { detectAccelerator, type Machine } from './accelerator';
import { assetLadder, type Rung } from './asset-ladder';
import { extractArchive } from './extract';
import { assertFreeSpace, inTurn, type ReportProgress } from './fetching';
import { clearMacQuarantine, confirmBackend, NO_DEVICE } from './first-run';
import { LlamacppProvisionError } from './provision-error';
import {
  fetchReleaseAssets,
  fetchVerifiedArchive,
  RELEASE_HOSTS,
  type ReleaseAsset,
  type ReleaseHosts,
} from './release';

/** Their absence ends a build before its first word. No archive brings them, nor does Windows. */
const LIBRARIES_MISSING =
  'Windows could not start llama.cpp. Install the newest Microsoft Visual C++ Redistributable ' +
  '(https://aka.ms/vc14/vc_redist.x64.exe) and try again. If that does not help, choose Ollama.';

interface Provisioning {
  machine: Machine;
  hosts: ReleaseHosts;
  report: ReportProgress;
  signal?: AbortSignal;
}

/** Installs the best build that works on this machine. A second call waits for the first. */
export function provisionLlamacppRuntime(
  report: ReportProgress = () => {},
  signal?: AbortSignal,
  { machine = process, hosts = RELEASE_HOSTS }: { machine?: Machine; hosts?: ReleaseHosts } = {},
): Promise<ProvisionResult> {
  report({ phase: 'detect' });
  return inTurn('runtime', () => walkLadder({ machine, hosts, report, signal }));
}

/** Never fails: what stays locked is left to the next sweep. */
export function removeLlamacppRuntime(asset: string): Promise<void> {
  return inTurn('runtime', () => discard(pinnedLlamacppDir(asset)));
}

/** Removes every other directory of the pinned release, half-made ones too. Never fails. */
async function sweepAbandonedRuntimes(keptAsset: string | null): Promise<void> {
  for (const asset of assetsOnDisk()) {
    if (asset !== keptAsset) await discard(pinnedLlamacppDir(asset));
  }
}

async function walkLadder(provisioning: Provisioning): Promise<ProvisionResult> {
  const { machine, hosts, signal } = provisioning;
  const { platform, arch } = machine;
  const ladder = assetLadder(platform, arch, await detectAccelerator(machine), PINNED_LLAMACPP_TAG);
  if (ladder.length === 0) {
    throw new LlamacppProvisionError(
      'unsupported-os',
      `${platform}/${arch} is not a supported llama.cpp platform.`,
    );
  }
  const release = await fetchReleaseAssets(hosts, signal);

  // The first rung is what this machine should have got, so its failure is the one worth acting on.
  let firstFailure: unknown;
  for (const rung of ladder) {
    try {
      const result = await provisionOne(rung, release, provisioning);
      // A batch may have started the runtime that is about to go.
      if (readProcessRecord()?.asset !== result.asset) await stopOurSpawnedLlamacpp();
      await sweepAbandonedRuntimes(result.asset);
      return result;
    } catch (error) {
      if (signal?.aborted) throw error;
      firstFailure ??= error;
      getLogger('ai').warn(`llamacpp: ${rung.backend} rung failed (${errorText(error)}); trying the next.`);
    }
  }
  throw firstFailure ?? new LlamacppProvisionError('confirm', 'No runtime candidate could be provisioned.');
}

async function provisionOne(
  rung: Rung,
  release: Map<string, ReleaseAsset>,
  provisioning: Provisioning,
): Promise<ProvisionResult> {
  const directory = pinnedLlamacppDir(rung.runtime);
  assertPresetSafePath(directory);
  const archives = archivesOf(rung, release);
  // Room for each archive and for what comes out of it.
  await assertFreeSpace(getAppDataDir(), 2 * archives.reduce((sum, { size }) => sum + size, 0));

  const staging = stagingDirOf(directory);
  await discard(staging);
  await mkdir(staging, { recursive: true });
  try {
    for (const archive of archives) {
      const path = await fetchVerifiedArchive(archive, staging, provisioning);
      provisioning.report({ phase: 'extract', file: archive.name });
      await extractArchive(path, staging, provisioning.machine.platform);
      await rm(path);
    }
    // The swap takes the old router's token away, and it would refuse every request from then on.
    await stopOurSpawnedLlamacpp();
    await swapInStaged(directory);
  } catch (error) {
    // Up to here a runtime that was installed before goes on working.
    await discard(staging);
    throw error;
  }
  return confirmAndRecord(rung, provisioning).catch(async (error: unknown) => {
    await discard(directory);
    throw error;
  });
}

function archivesOf({ runtime, cudart }: Rung, release: Map<string, ReleaseAsset>): ReleaseAsset[] {
  return (cudart ? [runtime, cudart] : [runtime]).map((name) => {
    const archive = release.get(name);
    if (!archive)
      throw new LlamacppProvisionError('download', `Asset absent from the pinned release: ${name}`);
    return archive;
  });
}

async function confirmAndRecord(rung: Rung, { machine, report }: Provisioning): Promise<ProvisionResult> {
  const { platform } = machine;
  const asset = rung.runtime;
  const executable = llamacppBinaryPath(asset, platform);
  if (platform !== 'win32') await chmod(executable, 0o755);
  const arch = rung.backend === 'Metal' ? 'arm64' : machine.arch;
  await clearMacQuarantine(pinnedLlamacppDir(asset), executable, { platform, arch });

  report({ phase: 'confirm', file: asset });
  const outcome = await confirmBackend(asset, platform);
  if (platform === 'win32' && outcome.ran && outcome.brokeOff) {
    throw new LlamacppProvisionError('confirm', LIBRARIES_MISSING);
  }
  const listed = outcome.ran ? outcome.listed : NO_DEVICE;
  if (rung.backend !== 'CPU' && !listed.backend) {
    throw new LlamacppProvisionError(
      'confirm',
      outcome.ran
        ? `${rung.backend} selected but --list-devices reports no device`
        : `The llama.cpp runtime could not be executed: ${errorText(outcome.error)}`,
    );
  }

  const backend = listed.backend ?? 'CPU';
  writeRuntimeManifest({
    tag: PINNED_LLAMACPP_TAG,
    asset,
    backend,
    // Only now: signing changes the file.
    serverSha256: await sha256File(executable),
    totalVramMiB: listed.totalMiB,
    freeVramMiBAtProvision: listed.freeMiB,
  });
  return { asset, backend, totalVramMiB: listed.totalMiB, freeVramMiB: listed.freeMiB };
}

function discard(directory: string): Promise<void> {
  return removeDirWithRetry(directory).catch(() => {});
}
