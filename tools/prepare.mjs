import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..');

requireNode(JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).engines.node);

/**
 * Runs a program to its end with its output shown here; ends this script, with the advice, when it fails.
 * @param {string} command
 * @param {string[]} args
 * @param {import('node:child_process').SpawnSyncOptions & { advice?: string }} [options]
 */
export function run(command, args, { advice, ...options } = {}) {
  const { status } = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    ...options,
  });
  if (status === 0) return;
  if (advice) console.error(`\n${advice}`);
  process.exit(status ?? 1);
}

export function isInstalled() {
  const installed = join(root, 'node_modules/.package-lock.json');
  return modified(installed) >= modified(join(root, 'package-lock.json'));
}

/** Installs the packages when they are missing or older than the lock file. */
export function ensureInstalled() {
  if (isInstalled()) return;
  console.log('Installing packages… This takes a minute or two, and happens only when they have changed.');
  run('npm', ['ci', '--no-progress', '--loglevel=error'], {
    advice:
      'The packages could not be installed; npm says why above. Most often the network is to blame: try again.',
  });
}

/**
 * True when a source is newer than the built file, or when that file is missing.
 * @param {string} built
 * @param {string[]} sources
 */
export function isStale(built, sources) {
  const since = modified(join(root, built));
  return since === 0 || sources.some((source) => newest(join(root, source)) > since);
}

/** @type {(path: string) => number} */
function newest(path) {
  const stats = statSync(path, { throwIfNoEntry: false });
  if (!stats?.isDirectory()) return stats?.mtimeMs ?? 0;
  // Nothing is built from tests.
  const names = readdirSync(path).filter((name) => !name.includes('.test.'));
  return Math.max(stats.mtimeMs, ...names.map((name) => newest(`${path}/${name}`)));
}

/** @param {string} path */
function modified(path) {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/**
 * Older ones fail somewhere in the middle, with words that help nobody.
 * @param {string} range
 */
function requireNode(range) {
  /** @param {string} version */
  const numbers = (version) => version.match(/\d+/g)?.map(Number) ?? [];
  const [major = 0, minor = 0] = numbers(process.version);
  const [neededMajor = 0, neededMinor = 0] = numbers(range);
  if (major > neededMajor || (major === neededMajor && minor >= neededMinor)) return;
  console.error(
    `Corvalo needs Node.js ${neededMajor}.${neededMinor} or newer, and this is ${process.version}.`,
  );
  process.exit(1);
}
