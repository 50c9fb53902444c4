import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type Router from '@koa/router';
import Koa from 'koa';
import { afterAll, beforeAll } from 'vitest';
import { readBody } from '../server/lib/http/request-body';

/** Serves routers on a loopback port for the tests of one file. `ask` answers the status and the JSON body. */
export function serveRoutes(...routers: Router[]) {
  const app = new Koa().use(readBody);
  for (const router of routers) app.use(router.routes());
  // A busy test sees too late that a connection was closed for idleness, and asks over it.
  const server = createServer({ keepAliveTimeout: 0 }, app.callback());
  beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
  afterAll(() => {
    server.closeAllConnections();
    server.close();
  });

  const send = (method: string, path: string, body?: object) =>
    fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`, {
      method,
      ...(body && { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
    });
  async function ask(method: string, path: string, body?: object): Promise<[number, unknown]> {
    const answer = await send(method, path, body);
    return [answer.status, await answer.json()];
  }
  return { send, ask };
}
