import { spawnSync } from 'node:child_process';
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureInstalled, isStale, root } from './prepare.mjs';

const settings = ['package-lock.json', 'tools/build.mjs'];

/** Builds what is older than its sources: the programs (server and desktop shell) and the page. */
export async function build() {
  ensureInstalled();
  if (isStale('dist/server/index.js', ['common', 'server', 'desktop', ...settings])) await buildPrograms();
  if (isStale('dist/page/index.html', ['common', 'src', 'vite.config.ts', ...settings])) await buildPage();
}

async function buildPrograms() {
  console.log('Building the server and the desktop shell…');
  const esbuild = await import('esbuild');
  rmSync(join(root, 'dist/server'), { recursive: true, force: true });
  rmSync(join(root, 'dist/desktop'), { recursive: true, force: true });
  rmSync(join(root, 'dist/chunks'), { recursive: true, force: true });
  await esbuild.build({
    absWorkingDir: root,
    entryPoints: ['server/index.ts', 'desktop/main.ts'],
    outbase: '.',
    outdir: 'dist',
    chunkNames: 'chunks/[name]-[hash]',
    bundle: true,
    // The shell loads the server into its own process: both must share one copy of each module's state.
    splitting: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
    target: 'node20',
    sourcemap: true,
    logLevel: 'warning',
  });
  cpSync(join(root, 'server/scripts'), join(root, 'dist/server/scripts'), { recursive: true });
}

async function buildPage() {
  console.log('Building the page…');
  const vite = await import('vite');
  // About shows them. A copy without its history has no hash, and About no such line.
  process.env.VITE_BUILD_HASH ??= commitHash();
  process.env.VITE_BUILD_TIME ??= new Date().toISOString();
  // Tests start this too, and "test" would give the page React's slow checks for developers.
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = 'production';
  await vite.build({ root: join(root, 'src'), configFile: join(root, 'vite.config.ts'), logLevel: 'warn' });
  // `npm run dev` goes on in this process, and its page is no production page.
  if (NODE_ENV === undefined) delete process.env.NODE_ENV;
  else process.env.NODE_ENV = NODE_ENV;
}

function commitHash() {
  const { status, stdout } = spawnSync('git', ['rev-parse', '--short', 'HEAD'], {
    cwd: root,
    encoding: 'utf8',
  });
  return status === 0 ? stdout.trim() : '';
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) await build();
