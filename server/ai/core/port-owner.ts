/* Who listens on a port of this computer, as the system's own tools tell it. Only numbers go into their commands. */
import type { ExecException } from 'node:child_process';
import { execConsole } from '../../lib/process-gateway';

const TOOL_TIMEOUT_MS = 15_000;

interface ToolAnswer {
  error: (Pick<ExecException, 'message'> & { code?: unknown }) | null;
  stdout: string;
  stderr: string;
}

/** Never fails. */
export function runTool(commandLine: string): Promise<ToolAnswer> {
  return new Promise<ToolAnswer>((resolve) => {
    execConsole(commandLine, { encoding: 'utf8', timeout: TOOL_TIMEOUT_MS }, (error, stdout, stderr) =>
      resolve({ error, stdout, stderr }),
    );
  }).catch(() => ({ error: null, stdout: '', stderr: '' }));
}

/** Null when nobody listens, and when that cannot be found out. */
export async function getPortOwnerPid(port: number): Promise<number | null> {
  const { platform } = process;
  if (platform === 'win32') {
    const { error, stdout } = await runTool('netstat -ano');
    return error ? null : parseNetstatOwner(stdout, port);
  }
  if (platform !== 'darwin' && platform !== 'linux') return null;
  const { error, stdout } = await runTool(`lsof -nP -iTCP:${port} -sTCP:LISTEN -t`);
  return error ? null : pidOf(stdout);
}

/** The state column is not read: Windows translates it. */
export function parseNetstatOwner(output: string, port: number): number | null {
  for (const line of output.split('\n')) {
    const columns = line.trim().split(/\s+/);
    const pid = columns.length >= 4 && columns[1]!.endsWith(`:${port}`) && pidOf(columns.at(-1)!);
    if (pid) return pid;
  }
  return null;
}

/** The program's name without its folder; empty when it cannot be found out. */
export async function getProcessName(pid: number): Promise<string> {
  if (process.platform === 'win32') {
    const { stdout } = await runTool(`tasklist /FI "PID eq ${pid}" /FO CSV /NH`);
    return /^"([^"]+)"/.exec(stdout.trim())?.[1] ?? '';
  }
  const { stdout } = await runTool(`ps -p ${pid} -o comm=`);
  return stdout.trim().split('/').at(-1)!;
}

function pidOf(text: string): number | null {
  const pid = Number.parseInt(text, 10);
  return pid > 0 ? pid : null;
}
