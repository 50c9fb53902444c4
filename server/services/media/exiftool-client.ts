import type { SpawnOptions } from 'node:child_process';
import { createRequire } from 'node:module';
import { availableParallelism } from 'node:os';
import type { ExifTool } from 'exiftool-vendored';
import { spawnConsole } from '../../lib/process-gateway';
import { programFile } from '../../lib/program-dir';
import { fileLocksFree } from '../../lib/turns/file-lock';
import { within } from '../../lib/waits';

/* The one client of ExifTool, which keeps its processes open between tasks. */

// Loaded when it is first needed: the start of the program is quicker without it.
const load = () => createRequire(import.meta.url)('exiftool-vendored') as typeof import('exiftool-vendored');

let client: ExifTool | undefined;
let isRetired = false;
let maxProcs = Math.max(1, Math.floor(availableParallelism() / 4));

export function getExifTool(): ExifTool {
  // Work that is still under way when the program ends must not leave a new one running behind it.
  if (isRetired) throw new Error('Corvalo is ending');
  client ??= new (load().ExifTool)({
    taskTimeoutMillis: 30_000,
    maxProcs,
    minDelayBetweenSpawnMillis: 250,
    // Starting a process holds up the server, and a write takes four tasks. Each is renewed after five minutes anyway.
    maxTasksPerProcess: 5000,
    // Its rules would write further tags than those that are named.
    useMWG: false,
    ...(process.platform === 'win32' ? { processFactory: spawnHidden } : { exiftoolEnv: endWithParent() }),
  });
  return client;
}

/** For a program that is one of several with the same work. To be called before the first task. */
export function limitToOneExifTool(): void {
  maxProcs = 1;
}

/** A write takes some hundredths of a second, and the program has three seconds to end. */
export const LAST_WRITES_MS = 1500;

/**
 * Lets the writes under way finish, then ends ExifTool. Unless that is `forGood`, it starts again when asked. Else it
 * does not wait for those that take long: they fail, and take their drafts along.
 */
export async function shutdownExifTool({ forGood = false } = {}): Promise<void> {
  await within(forGood ? LAST_WRITES_MS : Infinity, fileLocksFree());
  isRetired = forGood;
  const ending = client;
  client = undefined;
  await ending?.end();
  await fileLocksFree();
}

/** The bytes of a value that was read with "-b" and is no UTF-8 text. */
export function binaryOf(value: unknown): Buffer | null {
  const isBinary = typeof value === 'string' && value.startsWith('base64:');
  return isBinary ? Buffer.from(value.slice('base64:'.length), 'base64') : null;
}

function endWithParent(): NodeJS.ProcessEnv {
  return { PERL5OPT: '-MEndWithParent', PERL5LIB: programFile('server/scripts') };
}

/** ExifTool sees nothing of the server's environment but its own settings. */
export function buildExifToolSpawnOptions(): SpawnOptions {
  const home = process.env.EXIFTOOL_HOME;
  return {
    stdio: 'pipe',
    shell: false,
    detached: false,
    windowsHide: true,
    env: { LANG: 'C', ...(home?.trim() && { EXIFTOOL_HOME: home }) },
  };
}

async function spawnHidden() {
  const { DefaultExiftoolArgs, exiftoolPath } = load();
  return spawnConsole(await exiftoolPath(), DefaultExiftoolArgs, buildExifToolSpawnOptions());
}
