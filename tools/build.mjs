import { spawnSync } from 'node:child_process';
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  BLOCKED_PART,
  ensureInstalled,
  FULL_DISK,
  giveUp,
  isInstalled,
  isStale,
  NO_SPACE,
  root,
} from './prepare.mjs';
import { inTurn } from './turns.mjs';

const settings = ['package-lock.json', 'tools/build.mjs'];

/** Packages that bring programs or libraries of the system, which they look for beside their own files. */
const OUTSIDE = [
  '@ffmpeg-installer/*',
  '@ffprobe-installer/*',
  'better-sqlite3',
  'exiftool-vendored',
  'sharp',
];

/** Older packages ask for others in this way, which modules do not know. */
const REQUIRE = `import { createRequire as cvoCreateRequire } from 'node:module';
const require = cvoCreateRequire(import.meta.url);`;

/** @type {import('esbuild').Plugin} */
const packages = {
  name: 'packages',
  setup({ onResolve, onLoad }) {
    // What we load only when it is needed stays outside too: older packages would lose the names of their exports.
    onResolve({ filter: /^[^./]/ }, ({ path, kind, importer }) =>
      kind === 'dynamic-import' && !importer.includes('node_modules') ? { path, external: true } : undefined,
    );
    // The driver of the browser could also download one, and what only that needs is as large as all the rest.
    onResolve({ filter: /^proxy-agent$/ }, ({ path }) => ({ path, namespace: 'left-out' }));
    onLoad({ filter: /./, namespace: 'left-out' }, () => ({
      contents: 'export const ProxyAgent = undefined;',
    }));
  },
};

/**
 * How the programs are built, and whatever is to run as they do.
 * @type {import('esbuild').BuildOptions}
 */
export const programSettings = {
  absWorkingDir: root,
  chunkNames: 'chunks/[name]-[hash]',
  bundle: true,
  // The shell loads the server into its own process: both must share one copy of each module's state.
  splitting: true,
  // Node opens a few large files much sooner than a thousand small ones.
  external: OUTSIDE,
  plugins: [packages],
  banner: { js: REQUIRE },
  platform: 'node',
  format: 'esm',
  target: 'node20',
  sourcemap: true,
  // Both are read at each start. Names stay, for functions that are handed to a page.
  sourcesContent: false,
  minifyWhitespace: true,
  logLevel: 'warning',
};

/** Written last and empty: what a full disk has cut off is new, too. */
const PROGRAMS_BUILT = 'dist/server/built';
const PAGE_BUILT = 'dist/page/built';

const programsAreStale = () => isStale(PROGRAMS_BUILT, ['common', 'server', 'desktop', ...settings]);
const pageIsStale = () => isStale(PAGE_BUILT, ['common', 'src', 'vite.config.ts', ...settings]);

/** Whether there is nothing to install and nothing to build. */
export function isReady() {
  return isInstalled() && !programsAreStale() && !pageIsStale();
}

/** Builds what is older than its sources: the programs (server and desktop shell) and the page. */
export async function build() {
  if (isReady()) return;
  // The bundler of the page takes the rest for a part of an address.
  if (/[#?]/.test(root)) {
    giveUp(
      `Corvalo cannot be built where the path has a "#" or "?". Move it, or rename that folder: ${root}`,
    );
  }
  await inTurn(async () => {
    await ensureInstalled();
    if (programsAreStale()) await buildPrograms();
    if (pageIsStale()) await buildPage();
  });
}

async function buildPrograms() {
  console.log('Building the server and the desktop shell…');
  const esbuild = await import('esbuild');
  rmSync(join(root, 'dist/server'), { recursive: true, force: true });
  rmSync(join(root, 'dist/desktop'), { recursive: true, force: true });
  rmSync(join(root, 'dist/chunks'), { recursive: true, force: true });
  await esbuild.build({
    ...programSettings,
    entryPoints: [
      'server/index.ts',
      'desktop/main.ts',
      'server/services/metadata/embedded/drafts/draft-maker.ts',
      // For tools/start.mjs.
      'server/services/storage/single-instance.ts',
    ],
    outbase: '.',
    outdir: 'dist',
  });
  writeFileSync(join(root, PROGRAMS_BUILT), '');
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
  writeFileSync(join(root, PAGE_BUILT), '');
}

function commitHash() {
  // On a Mac without Apple's developer tools, "git" only opens a dialog that offers them.
  if (!existsSync(join(root, '.git'))) return '';
  const { status, stdout } = spawnSync('git', ['rev-parse', '--short', 'HEAD'], {
    cwd: root,
    encoding: 'utf8',
  });
  return status === 0 ? stdout.trim() : '';
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await build().catch((error) => {
    const isFull = NO_SPACE.test(error);
    if (!isFull && process.platform !== 'win32') throw error;
    console.error(error);
    // A blocked part fails like any other.
    giveUp(isFull ? FULL_DISK : BLOCKED_PART);
  });
}
