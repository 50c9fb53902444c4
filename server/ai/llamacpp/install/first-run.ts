/** Lets a new runtime run, and asks it which backend it really loads. */
import type { Backend } from '../../../../common/ai/llamacpp';
import { errorText } from '../../../lib/error-text';
import { getLogger } from '../../../lib/logger/registry';
import { execFileAsync } from '../../../lib/process-gateway';
import { runOk } from '../../core/download/unpack';
import { llamacppBinaryPath } from '../runtime';
import type { Machine } from './accelerator';

interface ListedDevice {
  backend: Backend | null;
  totalMiB: number | null;
  freeMiB: number | null;
}

type ConfirmOutcome =
  /** `brokeOff` when it ended with a failure code before it came to its list. */
  { ran: true; listed: ListedDevice; brokeOff: boolean } | { ran: false; error: unknown };

export const NO_DEVICE: ListedDevice = { backend: null, totalMiB: null, freeMiB: null };

const DEVICE_TOKEN_BACKEND: Record<string, Backend> = {
  CUDA: 'CUDA',
  Vulkan: 'Vulkan',
  MTL: 'Metal',
  CPU: 'CPU',
};

const DEVICE_LINE = new RegExp(
  `^(${Object.keys(DEVICE_TOKEN_BACKEND).join('|')})\\d+:.*\\((\\d+)\\s*MiB,\\s*(\\d+)\\s*MiB free\\)$`,
);

/** The first device. Not every line under the heading is one: macOS lists "BLAS: Accelerate" there. */
export function parseListDevices(output: string): ListedDevice {
  for (const line of output.split('\n').map((text) => text.trim())) {
    if (line === '(none)') break;
    const [, token = '', total, free] = DEVICE_LINE.exec(line) ?? [];
    const backend = DEVICE_TOKEN_BACKEND[token];
    if (backend) return { backend, totalMiB: Number(total), freeMiB: Number(free) };
  }
  return NO_DEVICE;
}

/** Never fails. Its log lines are errors, since nothing else explains why a GPU was passed over. */
export async function confirmBackend(asset: string, platform?: NodeJS.Platform): Promise<ConfirmOutcome> {
  const log = getLogger('ai');
  let output: { stdout?: string; stderr?: string; code?: unknown };
  try {
    output = await execFileAsync(llamacppBinaryPath(asset, platform), ['--list-devices'], {
      timeout: 60_000,
    });
  } catch (error) {
    output = error as typeof output;
    // Some builds print the list and still end with a failure code.
    if (typeof output.code !== 'number') {
      log.error('llamacpp: --list-devices could not be executed', { error: errorText(error) });
      return { ran: false, error };
    }
  }
  const raw = `${output.stdout}\n${output.stderr}`;
  const listed = parseListDevices(raw);
  if (!listed.backend) log.error('llamacpp: --list-devices matched no known device', { listDevicesRaw: raw });
  return { ran: true, listed, brokeOff: output.code !== undefined && !raw.includes('Available devices') };
}

/** `arch` is that of the runtime, which under Rosetta is not our own. Never fails. */
export async function clearMacQuarantine(
  directory: string,
  executable: string,
  { platform, arch }: Machine = process,
): Promise<void> {
  if (platform !== 'darwin') return;
  // The whole directory: the libraries carry the mark too.
  await runOk('xattr', ['-dr', 'com.apple.quarantine', directory]);
  if ((await runOk('codesign', ['-v', executable])) || arch !== 'arm64') return;
  // Apple Silicon runs nothing that is unsigned.
  await runOk('codesign', ['--force', '--sign', '-', executable]);
}
