/** The router may outlive Corvalo. This record proves to a later run that a process is the one we started. */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { basename, join } from 'node:path';
import { parseRecord } from '../../../common/json';
import { getAppDataDir } from '../../lib/app-data-dir';
import { errorText } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import { execFileAsync } from '../../lib/process-gateway';

interface ProcessIdentity {
  /** In lower case. */
  imageName: string;
  startedAt: number;
}

interface LlamacppProcessRecord extends ProcessIdentity {
  pid: number;
  asset: string;
  bootAt: number;
  presetHash: string;
}

const BOOT_SLACK_MS = 60_000;
const START_SLACK_MS = 1000;
const LOOKUP_TIMEOUT_MS = 10_000;

/** Its fields are not checked here; `recordStillOurs` does that. */
export function readProcessRecord(): LlamacppProcessRecord | undefined {
  try {
    return parseRecord(readFileSync(recordPath(), 'utf8')) as LlamacppProcessRecord | undefined;
  } catch {
    return undefined;
  }
}

/** Never fails: the router works without a record. */
export async function recordProcess(pid: number, asset: string, presetHash: string): Promise<void> {
  const identity = (await lookUpIdentity(pid)) ?? { imageName: 'llama-server', startedAt: Date.now() };
  const record: LlamacppProcessRecord = { pid, asset, ...identity, bootAt: bootTime(), presetHash };
  try {
    writeFileSync(recordPath(), JSON.stringify(record));
  } catch (error) {
    getLogger('ai').warn(`llamacpp: could not persist the process record: ${errorText(error)}`);
  }
}

export function clearProcessRecord(): void {
  try {
    rmSync(recordPath(), { force: true });
  } catch {
    // One that stays names a process that is gone, and so is nobody's.
  }
}

/** False when its process has ended, and when the id has since been given to another. */
export async function recordStillOurs(record: LlamacppProcessRecord): Promise<boolean> {
  if (!(Math.abs(bootTime() - record.bootAt) <= BOOT_SLACK_MS)) return false;
  const live = await lookUpIdentity(record.pid);
  if (!live || live.imageName !== record.imageName) return false;
  return typeof record.startedAt === 'number' && live.startedAt <= record.startedAt + START_SLACK_MS;
}

/** Nothing when no such process runs or the system does not tell. */
export async function lookUpIdentity(pid: number): Promise<ProcessIdentity | undefined> {
  // The id comes from a file and goes into a script; and a signal to 0 or less reaches whole groups.
  if (!Number.isSafeInteger(pid) || pid <= 0) return undefined;
  try {
    return await (process.platform === 'win32' ? askPowerShell(pid) : askPs(pid));
  } catch {
    return undefined;
  }
}

async function askPowerShell(pid: number): Promise<ProcessIdentity | undefined> {
  const script =
    `$p = Get-Process -Id ${pid} -ErrorAction SilentlyContinue; if ($p) { $p.ProcessName + '|' + ` +
    `[int64]($p.StartTime.ToUniversalTime() - [datetime]'1970-01-01').TotalMilliseconds }`;
  const { stdout } = await execFileAsync(
    'powershell',
    ['-NoProfile', '-NonInteractive', '-Command', script],
    {
      timeout: LOOKUP_TIMEOUT_MS,
    },
  );
  const [name, time] = stdout.trim().split('|');
  return name && time ? { imageName: name.toLowerCase(), startedAt: Number(time) } : undefined;
}

async function askPs(pid: number): Promise<ProcessIdentity | undefined> {
  // An option for each column: whatever follows "=" is a heading. The date first, as the path may hold blanks.
  const { stdout } = await execFileAsync('ps', ['-o', 'lstart=', '-o', 'comm=', '-p', String(pid)], {
    timeout: LOOKUP_TIMEOUT_MS,
    env: { ...process.env, LC_ALL: 'C' },
  });
  const [, date = '', command = ''] = /^(.{24})\s+(.+)$/.exec(stdout.trim()) ?? [];
  const startedAt = Date.parse(date);
  return Number.isNaN(startedAt) ? undefined : { imageName: basename(command).toLowerCase(), startedAt };
}

function bootTime(): number {
  return Math.round(Date.now() - uptime() * 1000);
}

function recordPath(): string {
  return join(getAppDataDir(), 'llamacpp-process.json');
}
