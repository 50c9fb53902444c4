/* Ends an Ollama that somebody else started. Whether that is allowed is for the caller to know. */
import { debugLog } from '../../lib/logger/debug-log';
import { REAL_CLOCK } from '../../lib/waits';
import { getPortOwnerPid, getProcessName, runTool } from '../core/port-owner';
import { getOurSpawnedPid } from './ollama-server';

const POLL_INTERVAL_MS = 250;
const SIGKILL_AFTER_MS = 2000;
const POLL_TIMEOUT_MS = 5000;

type KillReason = 'unsupported' | 'service' | 'permission' | 'tcc-denied' | 'timeout';
type KillResult = { ok: true } | { ok: false; reason: KillReason };

const THIS_COMPUTER = {
  platform: process.platform,
  runTool,
  portOwner: (port: number) => getPortOwnerPid(port),
  kill: (pid: number, signal: NodeJS.Signals): unknown => process.kill(pid, signal),
  clock: REAL_CLOCK,
};

export type Machine = typeof THIS_COMPUTER;

/** The owner of the port, if that is an Ollama. Docker or a tunnel that only forwards the port is none. */
export async function getOllamaOwnerPid(port: number): Promise<number | null> {
  const pid = await getPortOwnerPid(port);
  return pid !== null && /^ollama/i.test(await getProcessName(pid)) ? pid : null;
}

/** Succeeds when the port is free. Never fails. */
export async function killOllamaProcess(
  pid: number,
  port: number,
  machine = THIS_COMPUTER,
): Promise<KillResult> {
  const reason =
    (await askToEnd(pid, machine).catch(() => 'permission' as const)) ??
    (await waitForPort(pid, port, machine));
  debugLog(
    'ai',
    `[killOllamaProcess] platform=${machine.platform} targetPid=${pid} reason=${reason ?? 'none'} outcome=${reason ? 'failure' : 'success'}`,
  );
  return reason ? { ok: false, reason } : { ok: true };
}

export function killReasonMessage(reason: KillReason, pid: number): string {
  return {
    service: `Cannot take over Ollama (PID ${pid}) — it is running as a Windows service. Please stop it via Services.msc.`,
    permission: `Cannot take over Ollama (PID ${pid}) — it was launched with elevated privileges. Please quit it manually.`,
    'tcc-denied': `Cannot quit Ollama (PID ${pid}) — please grant CVO Automation permission in System Settings → Privacy & Security → Automation, or quit Ollama manually.`,
    timeout: `Tried to take over Ollama (PID ${pid}) but the port stayed busy after 5 s. A supervisor may have respawned it.`,
    unsupported: 'Cannot take over Ollama on this platform.',
  }[reason];
}

/** Gives the reason why it could not be done, if any. */
async function askToEnd(pid: number, machine: Machine): Promise<KillReason | undefined> {
  switch (machine.platform) {
    case 'win32':
      return endOnWindows(pid, machine);
    case 'darwin':
      return endOnMac(pid, machine);
    case 'linux':
      return maySignal(pid, 'SIGTERM', machine) ? undefined : 'permission';
    default:
      return 'unsupported';
  }
}

async function endOnWindows(pid: number, machine: Machine): Promise<KillReason | undefined> {
  if (await isWindowsService(pid, machine)) return 'service';
  // The tray program would start the server again.
  await machine.runTool('taskkill /IM "ollama app.exe" /F');
  const { error, stderr } = await machine.runTool(`taskkill /PID ${pid} /T /F`);
  if (!error) return undefined;
  const isDenied =
    error.code === 5 || error.code === 'EPERM' || /access is denied/i.test(error.message + stderr);
  return isDenied ? 'permission' : undefined;
}

async function isWindowsService(pid: number, machine: Machine): Promise<boolean> {
  const namesServices = (text: string) => /\bservices\.exe\b/i.test(text);
  const ask = async (id: number, property: string) => {
    const { error, stdout } = await machine.runTool(
      `wmic process where ProcessId=${id} get ${property} /format:list`,
    );
    if (!error) return stdout;
    // Newer Windows 11 comes without wmic.
    const query = `(Get-CimInstance Win32_Process -Filter 'ProcessId=${id}').${property}`;
    const answer = await machine.runTool(`powershell -NoProfile -Command "${query}"`);
    return answer.error ? '' : answer.stdout;
  };
  const answer = await ask(pid, 'ParentProcessId');
  if (namesServices(answer)) return true;
  const parent = Number((/ParentProcessId=(\d+)/i.exec(answer) ?? /^\s*(\d+)\s*$/m.exec(answer))?.[1]);
  return parent > 0 && namesServices(await ask(parent, 'Name'));
}

async function endOnMac(pid: number, machine: Machine): Promise<KillReason | undefined> {
  // The application would start the server again.
  const { error, stderr } = await machine.runTool(`osascript -e 'quit app "Ollama"'`);
  if (maySignal(pid, 'SIGTERM', machine)) return undefined;
  return error && /not authorized|-1743|automation/i.test(stderr) ? 'tcc-denied' : 'permission';
}

async function waitForPort(pid: number, port: number, machine: Machine): Promise<KillReason | undefined> {
  const { clock } = machine;
  const start = clock.now();
  let mayForce = machine.platform !== 'win32';
  for (; ; await clock.sleep(POLL_INTERVAL_MS)) {
    const elapsed = clock.now() - start;
    const owner = await machine.portOwner(port);
    if (owner === null || owner === getOurSpawnedPid()) return undefined;
    if (elapsed >= POLL_TIMEOUT_MS) return 'timeout';
    if (mayForce && elapsed >= SIGKILL_AFTER_MS && owner === pid) {
      mayForce = false;
      if (!maySignal(pid, 'SIGKILL', machine)) return 'permission';
    }
  }
}

/** Sends the signal. A process that has gone already is no refusal. */
function maySignal(pid: number, signal: NodeJS.Signals, machine: Machine): boolean {
  try {
    machine.kill(pid, signal);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'EPERM';
  }
}
