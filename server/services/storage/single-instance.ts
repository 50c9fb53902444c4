import { createHash } from 'node:crypto';
import { mkdirSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findDatabases, getAppDataDir } from '../../lib/app-data-dir';

/**
 * What the running program tells a second one: what has become of its window, or the address of a server without one.
 * It hangs up without an answer when it is about to end.
 */
export type SecondStartAnswer = 'shown' | 'starting' | `http${string}`;

type OnSecondStart = () => Promise<SecondStartAnswer | undefined>;

type Instance = { isFirst: true } | { isFirst: false; answer: SecondStartAnswer };

const ANSWER_TIMEOUT_MS = 15_000;
const SILENT =
  'Corvalo is already running but does not answer. End it (or restart the computer), then start it again.';

let ownClaim: Promise<Instance> | undefined;

/** Made once in a process: the window claims the data folder before the server behind it starts. */
export async function claimDataFolder(onSecondStart: OnSecondStart): Promise<Instance> {
  const databases = ownClaim ? [] : findDatabases();
  if (databases.length > 1) return { isFirst: false, answer: await askOneOf(databases) };
  ownClaim ??= claimInstance(getAppDataDir(), onSecondStart);
  return ownClaim;
}

/** Why the program does not start, in words for the user. */
export class StartRefusal extends Error {}

/**
 * Of several libraries, the one in which a program works is the user's. Without any, only they know: in the wrong one,
 * all photos would count as never submitted.
 */
async function askOneOf(databases: readonly string[]): Promise<SecondStartAnswer> {
  for (const file of databases) {
    const answer = await askFirst(socketAddress(dirname(file)), ANSWER_TIMEOUT_MS);
    if (answer) return answer as SecondStartAnswer;
  }
  const libraries = databases.map((file) => {
    const { size, mtime } = statSync(file);
    const date = mtime.toLocaleString('en', { dateStyle: 'medium', timeStyle: 'short' });
    return `${dirname(file)} (its microstock.db has ${(size / 1e6).toFixed(1)} MB, and is of ${date})`;
  });
  throw new StartRefusal(
    `There are two libraries, and only you know which one is yours:\n${libraries.join('\n')}\nMove the other one to another place, then start again.`,
  );
}

export function describeFirst(answer: SecondStartAnswer): string {
  if (answer === 'shown') return 'Corvalo is already running: its window is now in front.';
  if (answer === 'starting') return 'Corvalo is already starting: it will be there in a moment.';
  return `Corvalo is already running without a window, at ${answer}. To start it again, end that one first.`;
}

/**
 * For who is about to replace the files of the program. Brings the one that works in the data folder to the front, and
 * waits for one that is ending. Nothing when there is none.
 */
export async function describeRunning(): Promise<string | undefined> {
  const address = socketAddress(getAppDataDir());
  const giveUpAt = Date.now() + ANSWER_TIMEOUT_MS;
  while (Date.now() < giveUpAt) {
    const answer = await askFirst(address, giveUpAt - Date.now());
    if (answer === undefined) return undefined;
    if (answer) return describeFirst(answer as SecondStartAnswer);
    await sleep(100);
  }
  return SILENT;
}

/**
 * Two programs on one library would disturb each other. The first one listens in the data folder until its
 * process ends; a second one finds it there and asks it to come to the front. `onSecondStart` answers nothing
 * while the program is ending, and the second start then waits to take its place.
 */
export async function claimInstance(dataDir: string, onSecondStart: OnSecondStart): Promise<Instance> {
  mkdirSync(dataDir, { recursive: true });
  const address = socketAddress(dataDir);
  const giveUpAt = Date.now() + ANSWER_TIMEOUT_MS;
  while (Date.now() < giveUpAt) {
    if (await listen(address, onSecondStart)) return { isFirst: true };
    const answer = await askFirst(address, giveUpAt - Date.now());
    if (answer) return { isFirst: false, answer: answer as SecondStartAnswer };
    if (answer === undefined && (await takeOver(dataDir, address, onSecondStart))) return { isFirst: true };
    // When nobody listens, the place is free; otherwise the first one is about to end.
    await sleep(answer === undefined ? 1 : 100);
  }
  throw new StartRefusal(SILENT);
}

const TAKE_OVER_MS = 1000;

/**
 * A program that was killed leaves the file of its socket. Two that start then both find it, and the slower one would
 * remove that of the faster. So they take turns, by a lock that ends with its process.
 */
async function takeOver(dataDir: string, address: string, onSecondStart: OnSecondStart): Promise<boolean> {
  if (process.platform === 'win32') return false;
  // Most starts do without.
  const { default: Database } = await import('better-sqlite3');
  const lock = new Database(join(dataDir, 'window.lock'), { timeout: 0 });
  try {
    lock.exec('BEGIN EXCLUSIVE');
    if ((await askFirst(address, TAKE_OVER_MS)) !== undefined) return false;
    rmSync(address, { force: true });
    return await listen(address, onSecondStart);
  } catch (error) {
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return false;
    throw error;
  } finally {
    lock.close();
  }
}

async function listen(address: string, onSecondStart: OnSecondStart): Promise<boolean> {
  const server = createServer(async (socket) => {
    socket.on('error', () => {});
    const answer = await onSecondStart().catch(() => 'shown' as const);
    // Otherwise the line stays open, and breaks when this process ends.
    if (answer) socket.end(answer);
  });
  const error = await new Promise<NodeJS.ErrnoException | undefined>((resolve) => {
    server.once('error', resolve);
    server.listen(address, () => resolve(undefined));
  });
  if (error && error.code !== 'EADDRINUSE') throw error;
  if (!error) keep(server);
  return !error;
}

/** What the first one says, which may be an empty text; nothing when nobody listens. */
function askFirst(address: string, timeoutMs: number): Promise<string | undefined> {
  return readToEnd(connect(address), timeoutMs);
}

/** Nothing when no connection came about. */
function readToEnd(socket: Socket, timeoutMs: number): Promise<string | undefined> {
  return new Promise((resolve) => {
    let text = '';
    let isConnected = false;
    socket.setEncoding('utf8').setTimeout(timeoutMs, () => socket.destroy());
    socket.on('connect', () => {
      isConnected = true;
    });
    socket.on('data', (part) => {
      text += part;
    });
    socket.on('error', () => {});
    socket.on('close', () => resolve(isConnected ? text : undefined));
  });
}

function keep(server: Server): void {
  server.on('error', () => {});
  server.unref();
  // Its file goes with it: file managers cannot copy one, and a backup of the data folder would end in an error.
  process.once('exit', () => server.close());
}

function socketAddress(dataDir: string): string {
  const name = `corvalo-${createHash('sha256').update(dataDir).digest('hex').slice(0, 16)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  const path = join(dataDir, 'window.sock');
  // The systems cut the names of sockets, macOS after 103 bytes.
  return Buffer.byteLength(path) <= 100 ? path : join(tmpdir(), `${name}.sock`);
}
