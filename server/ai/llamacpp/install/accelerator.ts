/**
 * Looks for a GPU that llama.cpp can use. A build whose backend cannot load does not crash: it runs on the CPU,
 * slowly and in silence. So every doubt counts as "none", and no probe ever fails.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { execFileAsync } from '../../../lib/process-gateway';

export interface Machine {
  platform: NodeJS.Platform;
  arch: string;
}

export interface NvidiaGpu {
  name: string;
  driver: string;
  computeCap: string;
  totalVramMiB: number;
}

export interface AcceleratorDetection {
  nvidia: NvidiaGpu | null;
  /** An enabled Vulkan driver is registered and present. */
  vulkanIcd: boolean;
  /** This x64 process runs on Apple Silicon, under Rosetta. */
  translated: boolean;
}

const NVIDIA_QUERY = ['--query-gpu=name,driver_version,compute_cap,memory.total', '--format=csv,noheader'];
const NVIDIA_SMI = 'nvidia-smi';

export async function detectAccelerator(machine: Machine = process): Promise<AcceleratorDetection> {
  const [nvidia, vulkanIcd, translated] = await Promise.all([
    probeNvidia(machine),
    probeVulkanIcd(machine),
    probeTranslated(machine),
  ]);
  return { nvidia, vulkanIcd, translated };
}

async function probeNvidia({ platform }: Machine = process): Promise<NvidiaGpu | null> {
  if (platform !== 'win32') return null;
  for (const candidate of nvidiaSmiCandidates()) {
    if (candidate !== NVIDIA_SMI && !existsSync(candidate)) continue;
    const gpu = parseNvidiaSmi(await outputOf(candidate, NVIDIA_QUERY, 10_000));
    if (gpu) return gpu;
  }
  return null;
}

async function probeVulkanIcd({ platform }: Machine = process): Promise<boolean> {
  // The loader alone proves nothing: it stays when a driver is removed, and comes with unrelated programs.
  if (platform !== 'win32' || !existsSync(inSystem32('vulkan-1.dll'))) return false;
  const listing = await outputOf('reg', ['query', 'HKLM\\SOFTWARE\\Khronos\\Vulkan\\Drivers'], 10_000);
  return parseVulkanIcdQuery(listing).some((manifest) => existsSync(manifest));
}

async function probeTranslated({ platform, arch }: Machine = process): Promise<boolean> {
  if (platform !== 'darwin' || arch !== 'x64') return false;
  return (await outputOf('sysctl', ['-n', 'sysctl.proc_translated'], 5000)).trim() === '1';
}

/** Some driver packages leave it out of System32. */
function nvidiaSmiCandidates(): string[] {
  const programFiles = process.env.ProgramFiles ?? 'C:\\Program Files';
  return [
    inSystem32('nvidia-smi.exe'),
    join(programFiles, 'NVIDIA Corporation', 'NVSMI', 'nvidia-smi.exe'),
    NVIDIA_SMI,
  ];
}

/** Of several GPUs the first counts. */
export function parseNvidiaSmi(output: string): NvidiaGpu | null {
  const line = trimmedLines(output).find(Boolean);
  if (!line || /NVML|has failed|not found|error/i.test(line)) return null;
  const [name, driver = '', computeCap = '', memory = ''] = line.split(',').map((column) => column.trim());
  if (!name || !versionOf(driver) || !versionOf(computeCap) || !/^\d/.test(memory)) return null;
  return { name, driver, computeCap, totalVramMiB: Number.parseInt(memory, 10) };
}

/** The manifests of the enabled drivers. Their paths may hold single blanks; the data 0 means enabled. */
export function parseVulkanIcdQuery(output: string): string[] {
  return trimmedLines(output).flatMap((line) => {
    if (/^(ERROR:|HKEY_)/i.test(line)) return [];
    const [path = '', type = '', data = ''] = line.split(/\s{2,}/);
    return /^REG_DWORD$/i.test(type) && /^(0x)?0+$/i.test(data) && /\.json$/i.test(path) ? [path] : [];
  });
}

/** Both parts are whole numbers: 551.7 is older than 551.61. What cannot be read is older than anything. */
function compareDriverVersion(a: string, b: string): number {
  const unreadable = { major: -1, minor: 0 };
  const left = versionOf(a) ?? unreadable;
  const right = versionOf(b) ?? unreadable;
  return left.major - right.major || left.minor - right.minor;
}

export function driverAtLeast(driver: string, floor: string): boolean {
  return compareDriverVersion(driver, floor) >= 0;
}

function versionOf(text: string): { major: number; minor: number } | undefined {
  const [, major, minor = '0'] = /^\s*(\d+)(?:\.(\d+))?\s*$/.exec(text) ?? [];
  return major ? { major: Number(major), minor: Number(minor) } : undefined;
}

function trimmedLines(text: string): string[] {
  return text.split('\n').map((line) => line.trim());
}

function inSystem32(name: string): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', name);
}

/** Empty when the tool is missing, fails or takes too long. */
async function outputOf(program: string, args: string[], timeout: number): Promise<string> {
  try {
    return (await execFileAsync(program, args, { timeout })).stdout;
  } catch {
    return '';
  }
}
