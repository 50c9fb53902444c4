import { build } from './build.mjs';
import { root } from './prepare.mjs';

// The page's development server: it reloads the page as its sources change and passes /api on to the server.
await build();
await import(new URL('../dist/server/index.js', import.meta.url).href);
const { createServer } = await import('vite');
const page = await createServer({
  root: `${root}/src`,
  configFile: `${root}/vite.config.ts`,
  server: { port: 5173, proxy: { '/api': { target: 'http://127.0.0.1:3001' } } },
});
await page.listen();
page.printUrls();
