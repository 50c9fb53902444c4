import { createServer, type Server } from 'node:net';
import { afterEach, expect, it } from 'vitest';
import { storedPort } from '../../common/remote-access';
import { findFreePort } from './free-port';

const servers: Server[] = [];
afterEach(() => {
  for (const server of servers.splice(0)) server.close();
});

function occupy(host: string): Promise<number> {
  return new Promise((resolve) => {
    const server = createServer().listen(0, host, () => {
      const address = server.address();
      resolve(typeof address === 'object' && address ? address.port : 0);
    });
    servers.push(server);
  });
}

it.each([
  ['5123', 5123],
  ['65535', 65535],
  ['0', undefined],
  ['6000', undefined],
  ['70000', undefined],
  ['-1', undefined],
  ['abc', undefined],
  ['', undefined],
  [undefined, undefined],
])('takes the stored text %j for port %s', (text, port) => {
  expect(storedPort(text)).toBe(port);
});

it.each([
  ['127.0.0.1', '127.0.0.1', false],
  ['127.0.0.1', '0.0.0.0', false],
  ['::1', '127.0.0.1', false],
  ['127.0.0.2', '127.0.0.1', true],
  ['127.0.0.2', '0.0.0.0', false],
])('a port that another program holds on %s is free for %s: %s', async (holder, host, isFree) => {
  const held = await occupy(holder);
  const port = await findFreePort(held, host);
  expect(port === held).toBe(isFree);
  expect(port).toBeGreaterThan(0);
  expect(await findFreePort(port, host)).toBe(port);
});
