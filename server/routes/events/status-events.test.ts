import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { expect, test } from 'vitest';
import { followEvents } from '../../../tests/event-frames';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { broadcast, broadcastFolderChanged } from '../../services/status-controller/broadcast';
import { closeDatabase } from '../../services/storage/database';
import { statusEventsRoutes } from './status-events';

test('a stream begins with the statuses of its folder and goes on with what changes', async () => {
  const db = openMemoryDatabase();
  db.exec("INSERT INTO adobe_submissions (file_path, status) VALUES ('/p/a.jpg', 'submitted')");
  const server = createServer(new Koa().use(statusEventsRoutes.routes()).callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  try {
    const { port } = server.address() as AddressInfo;
    const leaving = new AbortController();
    const address = `http://127.0.0.1:${port}/api/status/events?folder=/p`;
    const answer = await fetch(address, { signal: leaving.signal });
    const events = followEvents(answer);
    const readFrame = async () => (await events.next()).value;
    expect(await readFrame()).toMatchObject({
      type: 'status:snapshot',
      statuses: { '/p/a.jpg': { adobeStatus: 3 } },
    });
    broadcast({ type: 'approval:changed', agency: 'adobe' });
    broadcastFolderChanged('*');
    expect([await readFrame(), await readFrame()]).toEqual([
      { type: 'approval:changed', agency: 'adobe' },
      { type: 'folder:changed', folder: '*' },
    ]);
    leaving.abort();
  } finally {
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
    closeDatabase();
  }
});
