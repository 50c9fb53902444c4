import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { createRequire } from 'node:module';
import { availableParallelism } from 'node:os';
import { dirname, join, relative } from 'node:path';
import type { ExifTool } from 'exiftool-vendored';
import { RunLostError } from '../../lib/apart/run-apart';
import { debugError } from '../../lib/logger/debug-log';
import { spawnConsole } from '../../lib/process-gateway';
import { programFile } from '../../lib/program-dir';
import { fileLocksFree } from '../../lib/turns/file-lock';
import { within } from '../../lib/waits';

/* The one client of ExifTool, which keeps its processes open between tasks. */

// Loaded when it is first needed: the start of the program is quicker without it.
const load = () => createRequire(import.meta.url)('exiftool-vendored') as typeof import('exiftool-vendored');

let client: ExifTool | undefined;
let isRetired = false;
/** Each may take half a minute on a drive that sleeps. So they leave one process to all other work. */
export const MOST_RAW_PREVIEWS = Math.max(1, Math.floor(availableParallelism() / 4));

let maxProcs = MOST_RAW_PREVIEWS + 1;
let isOneOfSeveral = false;

export function getExifTool(): ExifTool {
  // Work that is still under way when the program ends must not leave a new one running behind it.
  if (isRetired) throw new Error('Corvalo is ending');
  client ??= startClient();
  return client;
}

function startClient(): ExifTool {
  const exifTool = new (load().ExifTool)({
    taskTimeoutMillis: 30_000,
    maxProcs,
    minDelayBetweenSpawnMillis: 250,
    // Starting a process holds up the server, and a write takes four tasks. Each is renewed after five minutes anyway.
    maxTasksPerProcess: 5000,
    // Its rules would write further tags than those that are named.
    useMWG: false,
    // A missing Perl is a failed start like any other.
    checkPerl: false,
    ...(process.platform === 'win32'
      ? { processFactory: spawnHidden }
      : { exiftoolEnv: withOurModules(), exiftoolArgs: argsWith(ourSettings()) }),
  });
  const { batchCluster } = exifTool;
  const { processFactory } = batchCluster.options;
  // A process that cannot be started says so before the client listens, which would end the whole program.
  const start = async () => wholeAnswers((await processFactory()).on('error', () => {}));
  Object.assign(batchCluster.options, { processFactory: start });
  let startsAtSuccess = 0;
  let isTold = false;
  const noteFailedStart = () => {
    if (batchCluster.spawnedProcCount - startsAtSuccess < MOST_FAILED_STARTS) return;
    if (!isTold && !isOneOfSeveral) debugError('exif', DOES_NOT_START);
    isTold = true;
    // The client would let them wait for ever. What has failed must leave its queue too, or be done later all the same.
    const queue = batchCluster.pendingTasks as (typeof batchCluster.pendingTasks)[number][];
    for (const task of queue.splice(0)) task.reject(new RunLostError(DOES_NOT_START));
  };
  exifTool.on('startError', noteFailedStart);
  // All that is heard of a process that ends at once.
  exifTool.on('childEnd', (child) => child.starting && noteFailedStart());
  exifTool.on('taskResolved', () => {
    startsAtSuccess = batchCluster.spawnedProcCount;
    isTold = false;
  });
  return exifTool;
}

/**
 * Lets the client hear each answer in one piece. A picture comes as text, in hundreds of pieces, and with each the client
 * looks through all that has come.
 */
function wholeAnswers(child: ChildProcess): ChildProcess {
  const stdout = child.stdout!;
  const emit = stdout.emit.bind(stdout);
  let pieces: Buffer[] = [];
  let end = '';
  const emitWhole = (event: string, piece: Buffer, ...more: unknown[]) => {
    if (event !== 'data') return emit(event, piece, ...more);
    pieces.push(piece);
    // The mark of its end may be cut in two.
    end = (end + piece.subarray(-9).toString('latin1')).slice(-9);
    if (!/\{ready\}\s*$/.test(end)) return true;
    const answer = Buffer.concat(pieces);
    pieces = [];
    return emit('data', answer);
  };
  Object.assign(stdout, { emit: emitWhole });
  return child;
}

/** In a row. They take some three seconds. */
const MOST_FAILED_STARTS = 10;
const DOES_NOT_START = 'ExifTool does not start: a virus scanner may hold it back, or Perl is missing';

/** For a program that is one of several with the same work. To be called before the first task. */
export function limitToOneExifTool(): void {
  maxProcs = 1;
  isOneOfSeveral = true;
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

function withOurModules(): NodeJS.ProcessEnv {
  return { PERL5OPT: '-MEndWithParent -MMakeNoFolders', PERL5LIB: programFile('server/scripts') };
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
  const launcher = await load().exiftoolPath();
  const cwd = join(dirname(launcher), 'exiftool_files');
  const options = { ...buildExifToolSpawnOptions(), cwd };
  // Neither the launcher nor Perl can read a path of their own with letters that Windows has in another code page.
  const args = argsWith(relative(cwd, ourSettings()));
  return /^[ -~]*$/.test(launcher)
    ? spawnConsole(launcher, args, options)
    : spawnConsole(join(cwd, 'perl.exe'), ['-Ilib', 'exiftool.pl', ...args], options);
}

const ourSettings = () => programFile('server/scripts/RunNoTexts.pm');

/** The settings have to come before all other arguments. ExifTool does not start when it cannot read them. */
function argsWith(settings: string): string[] {
  return ['-config', settings, ...load().DefaultExiftoolArgs];
}
