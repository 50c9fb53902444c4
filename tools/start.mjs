import { build } from './build.mjs';

process.setSourceMapsEnabled(true);
await build();
await import('../dist/desktop/main.js');
