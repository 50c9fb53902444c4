import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from './build.mjs';
import { root, run } from './prepare.mjs';

/*
 * A Corvalo in which every screen can be used without an account: beside all stand-ins of tests/stand-ins/list.ts,
 * with sample photos and a data folder of its own, which go when it ends. It reaches no other host.
 *
 *     node tools/stand-ins.mjs [PORT]
 */

const [port = '3002'] = process.argv.slice(2);
if (!/^\d+$/.test(port)) {
  console.error('Usage: node tools/stand-ins.mjs [PORT]');
  process.exit(2);
}

await build();
const esbuild = await import('esbuild');
await esbuild.build({
  absWorkingDir: root,
  entryPoints: ['tests/stand-ins/main.ts'],
  outdir: 'dist/stand-ins',
  bundle: true,
  packages: 'external',
  platform: 'node',
  format: 'esm',
  target: 'node20',
  sourcemap: true,
  logLevel: 'warning',
});

const folder = mkdtempSync(join(tmpdir(), 'corvalo-trial-'));
process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
const library = join(folder, 'Photos');
run(process.execPath, ['tools/sample-library.mjs', library, '120'], { shell: false });

// On every system the data folder lies below APPDATA, when that is set.
Object.assign(process.env, { APPDATA: folder, CVO_NOMINATIM_URL: '' });
process.setSourceMapsEnabled(true);
const { serveBesideStandIns } = await import(pathToFileURL(join(root, 'dist/stand-ins/main.js')).href);
const end = await serveBesideStandIns({ port: Number(port), staticDir: join(root, 'dist/page'), library });
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => end().finally(() => process.exit()));
