import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/** Has browsers read the page's script before they need it: most of the time until the first picture went there. */
const readAhead: Plugin = {
  name: 'read-ahead',
  // The window has a moment to spare until it may show the page.
  transformIndexHtml: (_html, { path, bundle = {} }) => {
    if (path !== '/opening.html') return;
    const script = Object.values(bundle).find(isPageScript);
    const attrs = { rel: 'modulepreload', crossorigin: true, href: `/${script?.fileName}` };
    return [{ tag: 'link', attrs, injectTo: 'body' }];
  },
  // Browsers keep the compiled form only of what runs before the first picture is drawn, and would compile the rest
  // of it at each start. This line has them compile all of it, once, and beside other work.
  generateBundle: {
    order: 'post',
    handler: (_options, bundle) => {
      const script = Object.values(bundle).find(isPageScript);
      if (script) script.code = `//# allFunctionsCalledOnLoad\n${script.code}`;
    },
  },
};

type Output = Parameters<Extract<Plugin['generateBundle'], (...args: never[]) => unknown>>[1][string];

function isPageScript(file: Output): file is Extract<Output, { type: 'chunk' }> {
  return file.type === 'chunk' && file.isEntry && file.name === 'index';
}

export default defineConfig({
  root: 'src',
  plugins: [react(), tailwindcss(), readAhead],
  build: {
    outDir: '../dist/page',
    emptyOutDir: true,
    chunkSizeWarningLimit: 2000,
    rolldownOptions: { input: ['src/index.html', 'src/opening.html'] },
  },
});
