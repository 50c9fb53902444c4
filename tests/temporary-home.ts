import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';

// Every test file gets a data folder of its own, so that no test can touch the user's library or logs.
const home = mkdtempSync(join(tmpdir(), 'corvalo-test-'));
process.env.HOME = home;
delete process.env.APPDATA;
// Nor the computer's secret storage, wherever a test puts its data folder.
process.env.CVO_SECRET_STORAGE = 'off';
// Places are looked up offline: no test asks a service outside.
process.env.CVO_NOMINATIM_URL = '';
// On a Wayland desktop Chrome would else open its windows on the developer's screen, whatever `DISPLAY` says.
process.env.XDG_SESSION_TYPE = 'x11';

// A server hangs up on a connection that has rested for five seconds, perhaps just when a slow test sends on it.
const { fetch } = globalThis;
globalThis.fetch = (input, init) => {
  const headers = new Headers(init?.headers);
  headers.set('Connection', 'close');
  return fetch(input, { ...init, headers });
};

afterAll(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
