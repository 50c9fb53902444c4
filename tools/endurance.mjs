import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from './build.mjs';
import { root } from './prepare.mjs';

/*
 * Hurts the built program while it works beside all stand-ins, then holds their journals against its library.
 * Linux only. Fifty kills take up to an hour, so it is no part of `npm test`.
 *
 *     node tools/endurance.mjs [KILLS] [SEED]
 *
 * The data and logs stay after a fault, and with ENDURANCE_KEEP=1.
 */

const [kills = '50', seed = '1'] = process.argv.slice(2);
if (!/^\d+ \d+$/.test(`${kills} ${seed}`) || process.platform !== 'linux') {
  console.error('Usage, on Linux: node tools/endurance.mjs [KILLS] [SEED]');
  process.exit(2);
}

/** @type {import('esbuild').Plugin} Stand-ins read files that lie beside their sources. */
const ownFolders = {
  name: 'own-folders',
  setup({ onLoad }) {
    onLoad({ filter: /tests\/stand-ins\/.*\.ts$/ }, async ({ path }) => ({
      contents: (await readFile(path, 'utf8')).replaceAll(
        'import.meta.dirname',
        JSON.stringify(dirname(path)),
      ),
      loader: 'ts',
    }));
  },
};

await build();
const esbuild = await import('esbuild');
await esbuild.build({
  absWorkingDir: root,
  entryPoints: ['tests/endurance/main.ts'],
  outdir: 'dist/endurance',
  bundle: true,
  packages: 'external',
  plugins: [ownFolders],
  platform: 'node',
  format: 'esm',
  target: 'node20',
  sourcemap: true,
  logLevel: 'warning',
});
process.setSourceMapsEnabled(true);
const { endure } = await import(pathToFileURL(join(root, 'dist/endurance/main.js')).href);
process.exit((await endure({ root, kills: Number(kills), seed: Number(seed) })) ? 0 : 1);
