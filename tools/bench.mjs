import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from './build.mjs';
import { ensureChromium } from './chromium.mjs';
import { root } from './prepare.mjs';
import { threadPool } from './thread-pool.mjs';

await build();
ensureChromium();
const esbuild = await import('esbuild');
await esbuild.build({
  absWorkingDir: root,
  entryPoints: ['bench/main.ts', 'bench/served.ts', 'bench/sharp-alone.ts'],
  outdir: 'dist/bench',
  bundle: true,
  packages: 'external',
  platform: 'node',
  format: 'esm',
  target: 'node20',
  logLevel: 'warning',
});
// What is measured runs as "npm start" runs it.
Object.assign(process.env, threadPool);
const { bench } = await import(pathToFileURL(join(root, 'dist/bench/main.js')).href);
await bench(process.argv.slice(2));
