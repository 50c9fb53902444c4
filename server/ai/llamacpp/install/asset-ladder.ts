import type { Backend } from '../../../../common/ai/llamacpp';
import { type AcceleratorDetection, driverAtLeast, type NvidiaGpu } from './accelerator';

/** One build of the release. The names are the project's own. */
export interface Rung {
  supported: true;
  runtime: string;
  /** The archive with the CUDA libraries that must lie beside it. */
  cudart: string | null;
  backend: Backend;
}

type AssetSelection = Rung | { supported: false; reason: 'unsupported-os' };

const DRIVER_FLOOR_CUDA_12 = '551.61';
/** Rather too high than too low, which would end on the CPU. */
const DRIVER_FLOOR_CUDA_13 = '610';

const NO_ACCELERATOR: AcceleratorDetection = { nvidia: null, vulkanIcd: false, translated: false };

export function hasBuildFor(platform: string, arch: string): boolean {
  return selectAsset(platform, arch, NO_ACCELERATOR, '').supported;
}

/** The build that surely serves this machine. */
function selectAsset(
  platform: string,
  arch: string,
  { nvidia, vulkanIcd, translated }: AcceleratorDetection,
  tag: string,
): AssetSelection {
  if (platform === 'darwin' && (arch === 'arm64' || (arch === 'x64' && translated))) {
    return rung(`llama-${tag}-bin-macos-arm64.tar.gz`, 'Metal');
  }
  // The Intel build has Metal switched off, whatever GPU the Mac has.
  if (platform === 'darwin' && arch === 'x64') return rung(`llama-${tag}-bin-macos-x64.tar.gz`, 'CPU');
  if (platform !== 'win32' || arch !== 'x64') return { supported: false, reason: 'unsupported-os' };

  const line = nvidia && cudaLineOf(nvidia);
  if (!line) return vulkanIcd ? windowsVulkan(tag) : windowsCpu(tag);
  return rung(
    `llama-${tag}-bin-win-cuda-${line}-x64.zip`,
    'CUDA',
    `cudart-llama-bin-win-cuda-${line}-x64.zip`,
  );
}

/** The builds to try, best first. Empty where there is none. */
export function assetLadder(
  platform: string,
  arch: string,
  detection: AcceleratorDetection,
  tag: string,
): Rung[] {
  const first = selectAsset(platform, arch, detection, tag);
  if (!first.supported) return [];
  if (first.backend === 'CUDA') return [first, windowsVulkan(tag), windowsCpu(tag)];
  return first.backend === 'Vulkan' ? [first, windowsCpu(tag)] : [first];
}

/** The 13.3 build has no code for cards below capability 7.5, the 12.4 build none for those from 12.0 on. */
function cudaLineOf({ computeCap, driver }: NvidiaGpu): '13.3' | '12.4' | undefined {
  const capability = Number.parseFloat(computeCap);
  if (!Number.isFinite(capability)) return undefined;
  if (capability >= 7.5 && driverAtLeast(driver, DRIVER_FLOOR_CUDA_13)) return '13.3';
  return capability < 12 && driverAtLeast(driver, DRIVER_FLOOR_CUDA_12) ? '12.4' : undefined;
}

function windowsVulkan(tag: string): Rung {
  return rung(`llama-${tag}-bin-win-vulkan-x64.zip`, 'Vulkan');
}

function windowsCpu(tag: string): Rung {
  return rung(`llama-${tag}-bin-win-cpu-x64.zip`, 'CPU');
}

function rung(runtime: string, backend: Backend, cudart: string | null = null): Rung {
  return { supported: true, runtime, cudart, backend };
}
