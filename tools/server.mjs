import { build } from './build.mjs';

process.setSourceMapsEnabled(true);
await build();
await import(new URL('../dist/server/index.js', import.meta.url).href);
