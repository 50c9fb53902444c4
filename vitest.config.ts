import react from '@vitejs/plugin-react';
import { defineConfig } from 'vitest/config';

// React has no `act` in its production build.
process.env.NODE_ENV = 'test';

/** A busy machine is slow, not wrong: the limits are for tests that hang. */
const patience = {
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 120_000 } },
  // Without it, two photos that differ are compared for hours once a test fails.
  diff: { truncateThreshold: 1000 },
};

const node = {
  ...patience,
  environment: 'node',
  setupFiles: ['tests/patience.ts', 'tests/temporary-home.ts'],
};

export default defineConfig({
  test: {
    reporters: ['default', './tests/hanging-file.ts'],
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
          ...patience,
          name: 'page',
          environment: 'jsdom',
          include: ['src/**/*.test.{ts,tsx}'],
          setupFiles: ['tests/patience.ts', 'tests/page-setup.ts'],
        },
      },
      {
        test: { ...node, name: 'server', include: ['tests/server/**/*.test.ts'] },
      },
      {
        test: {
          ...node,
          name: 'browser',
          include: ['tests/browser/**/*.test.ts'],
          testTimeout: 240_000,
          // Each of these runs a Chrome or two beside its server: they come last.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
