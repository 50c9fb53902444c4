import { mkdir } from 'node:fs/promises';
import { spawnConsole } from '../../../lib/process-gateway';

export const NO_EXTRACTOR = 'Extraction failed — no working archive extractor (tar / Expand-Archive) found.';

/**
 * Unpacks a .tar.gz or, on Windows, a .zip as it is packed. False when no tool could (`NO_EXTRACTOR` says so).
 * Only for archives whose digest has been checked.
 */
export async function unpackArchive(
  archive: string,
  directory: string,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  await mkdir(directory, { recursive: true });
  if (await runOk('tar', ['-xf', archive, '-C', directory])) return true;
  if (platform !== 'win32') return false;
  const script = `Expand-Archive -LiteralPath ${quoted(archive)} -DestinationPath ${quoted(directory)} -Force`;
  return runOk('powershell', ['-NoProfile', '-NonInteractive', '-Command', script]);
}

/** Whether the program ran and ended with code 0. Never fails. */
export function runOk(program: string, args: readonly string[]): Promise<boolean> {
  return new Promise<boolean>((resolve, reject) => {
    spawnConsole(program, args, { stdio: 'ignore' })
      .once('error', reject)
      .once('exit', (code) => resolve(code === 0));
  }).catch(() => false);
}

/** PowerShell takes the typographic single quotes for quotes too. */
function quoted(path: string): string {
  return `'${path.replace(/['‘’‚‛]/g, '$&$&')}'`;
}
