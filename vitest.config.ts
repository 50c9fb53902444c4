import react from '@vitejs/plugin-react';
import { defineConfig } from 'vitest/config';

const node = {
  environment: 'node',
  testTimeout: 20_000,
  hookTimeout: 30_000,
  setupFiles: ['tests/temporary-home.ts'],
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...node,
          name: 'unit',
          include: ['{common,server,desktop}/**/*.test.ts', 'tests/rooms.test.ts'],
        },
      },
      {
        plugins: [react()],
        test: {
          name: 'page',
          environment: 'jsdom',
          include: ['src/**/*.test.{ts,tsx}'],
          setupFiles: ['tests/page-setup.ts'],
          testTimeout: 30_000,
        },
      },
      {
        test: { ...node, name: 'server', include: ['tests/server/**/*.test.ts'], testTimeout: 60_000 },
      },
      {
        test: {
          ...node,
          name: 'browser',
          include: ['tests/browser/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 90_000,
          // Each of these runs a Chrome or two beside its server: they come last, and fewer at a time.
          sequence: { groupOrder: 1 },
          maxWorkers: '70%',
        },
      },
    ],
  },
});
