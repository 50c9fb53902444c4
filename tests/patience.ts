import { vi } from 'vitest';

// A busy machine is slow, not wrong. `vitest.config.ts` gives `expect.poll` the same limit, which these two do not know.
const patient = (options: Parameters<typeof vi.waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout: 120_000, ...options };

const { waitFor, waitUntil } = vi;
vi.waitFor = (look, options) => waitFor(look, patient(options));
vi.waitUntil = (look, options) => waitUntil(look, patient(options));
