import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: 'src',
  plugins: [react(), tailwindcss()],
  build: { outDir: '../dist/page', emptyOutDir: true, chunkSizeWarningLimit: 2000 },
});
