import { expect, it, vi } from 'vitest';
import { eventsIn } from '../../../tests/event-frames';
import { serveRoutes } from '../../../tests/serve-routes';
import { pathKey } from '../../lib/path-key';
import { broadcast } from '../../services/status-controller/broadcast';
import { heldFiles } from '../../services/storage/moved-files';
import { emitBrowser } from '../../submission/core/run-voice';
import type { UntrackedDelivery } from '../../submission/core/untracked/delivery';
import { createRunRoutes } from './run-routes';

const closeBrowser = vi.fn(() => new Promise<void>(() => {}));
let held: string[];
const delivery: UntrackedDelivery = {
  busy: { code: 'busy' },
  idle: { code: 'idle' },
  starts: {
    'select-ready': () => ({
      logLine: 'START',
      async run() {
        held = [...heldFiles()];
        throw new Error('No browser');
      },
    }),
  },
  requests: {
    async login({ emit }) {
      emitBrowser(emit, 'Signing in');
      return { status: 200, body: { ok: true }, after: closeBrowser };
    },
  },
  codeOfThrow: (detail) => ({ code: 'other', params: { detail } }),
};
vi.mock('../../services/status-controller/broadcast', { spy: true });
vi.mock('../../submission/agencies', () => ({ loadAgency: async () => ({ delivery }) }));

const { ask, send } = serveRoutes(createRunRoutes('pond5'));

async function events(): Promise<unknown[]> {
  const text = await (await send('GET', '/api/pond5/events')).text();
  return eventsIn(text);
}

it('reports a run that throws and is free again; a request answers before its last work', async () => {
  expect(await events()).toEqual([]);
  const body = { folder: '/p', files: ['a.jpg'] };
  expect(await ask('POST', '/api/pond5/select-ready', body)).toEqual([202, { started: true }]);
  expect(broadcast).toHaveBeenCalledExactlyOnceWith({ type: 'untracked-run:started' });
  const failure = {
    type: 'pipeline:error',
    error: 'No browser',
    code: 'other',
    params: { detail: 'No browser' },
  };
  expect(await events()).toMatchObject([failure]);
  expect([held, [...heldFiles()]]).toEqual([[pathKey('/p/a.jpg')], []]);
  expect(await ask('POST', '/api/pond5/stop')).toEqual([404, { code: 'idle' }]);

  expect(await ask('POST', '/api/pond5/login')).toEqual([200, { ok: true }]);
  await vi.waitFor(() => expect(closeBrowser).toHaveBeenCalledOnce(), 60_000);
  expect(await events()).toMatchObject([failure, { message: 'Signing in' }]);
});
