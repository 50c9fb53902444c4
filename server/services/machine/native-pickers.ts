import { execFileAsync } from '../../lib/process-gateway';
import { programFile } from '../../lib/program-dir';

const DRIVE_LIST_TIMEOUT_MS = 10_000;

/**
 * Shows the folder picker of Windows on the computer that runs the server. Null when the user cancels, and
 * wherever there is no such picker, and after the time limit.
 */
export function pickFolder(timeout?: number): Promise<string | null> {
  const script = programFile('server/scripts/pick-folder.ps1');
  const args = ['-NoProfile', '-STA', '-ExecutionPolicy', 'Bypass', '-File', script];
  return execFileAsync('powershell', args, { encoding: 'utf8', timeout }).then(
    ({ stdout }) => stdout.trim() || null,
    () => null,
  );
}

/** The drives of a Windows computer, each with a backslash at its end. Never empty. */
export async function getWindowsDrives(): Promise<string[]> {
  const fromWmic = await readDrives('wmic', ['logicaldisk', 'get', 'name']);
  if (fromWmic.length > 0) return fromWmic;
  // Windows 11 comes without wmic.
  const query = '[System.IO.DriveInfo]::GetDrives() | ForEach-Object { $_.Name }';
  const fromPowerShell = await readDrives('powershell', ['-NoProfile', '-Command', query]);
  return fromPowerShell.length > 0 ? fromPowerShell : ['C:\\'];
}

async function readDrives(program: string, args: string[]): Promise<string[]> {
  const output = await execFileAsync(program, args, {
    encoding: 'utf8',
    timeout: DRIVE_LIST_TIMEOUT_MS,
  }).then(
    ({ stdout }) => stdout,
    () => '',
  );
  return output
    .split('\n')
    .map((line) => line.trim().replace(/\\$/, ''))
    .filter((line) => /^[A-Z]:$/.test(line))
    .map((drive) => `${drive}\\`);
}
