import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, programSettings } from './build.mjs';
import { ensureChromium } from './chromium.mjs';
import { root } from './prepare.mjs';
import { threadPool } from './thread-pool.mjs';

await build();
ensureChromium();
const esbuild = await import('esbuild');
rmSync(join(root, 'dist/bench'), { recursive: true, force: true });
// What is measured is built and runs as "npm start" does it.
await esbuild.build({
  ...programSettings,
  entryPoints: ['main', 'served', 'sharp-alone', 'empty-window'].map((name) => `bench/${name}.ts`),
  outdir: 'dist/bench',
});
Object.assign(process.env, threadPool);
process.setSourceMapsEnabled(true);
const { bench } = await import(pathToFileURL(join(root, 'dist/bench/main.js')).href);
await bench(process.argv.slice(2));
