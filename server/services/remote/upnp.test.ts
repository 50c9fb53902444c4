import { createSocket, type Socket } from 'node:dgram';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { startStandIn } from '../../../tests/stand-ins/json-service';
import { askRouterForAddress } from './upnp';

/** As routers describe themselves, the interesting service deep inside. */
const description = (control: string) => `<?xml version="1.0"?><root><device><serviceList><service>
  <serviceType>urn:schemas-upnp-org:service:Layer3Forwarding:1</serviceType><controlURL>/l3f</controlURL></service>
  </serviceList><deviceList><device><serviceList><service>
  <serviceType>urn:schemas-upnp-org:service:WANIPConnection:1</serviceType>
  <controlURL>${control}</controlURL></service></serviceList></device></deviceList></device></root>`;

let router: Awaited<ReturnType<typeof startStandIn>>;
let group: Socket;
let location: string;
let control: string;
let stop: AbortController;

beforeEach(async () => {
  router = await startStandIn(({ path, headers }) => {
    if (path === '/root.xml') return { body: description(control) };
    const isQuestion =
      headers.soapaction === '"urn:schemas-upnp-org:service:WANIPConnection:1#GetExternalIPAddress"';
    if (path !== '/control' || !isQuestion) return { status: 500 };
    return { body: '<s:Body><NewExternalIPAddress>203.0.113.7</NewExternalIPAddress></s:Body>' };
  });
  location = `${router.url}/root.xml`;
  control = '/control';
  group = createSocket('udp4');
  group.on('message', (message, { port, address }) => {
    if (!message.toString().startsWith('M-SEARCH * HTTP/1.1\r\n')) return;
    group.send(`HTTP/1.1 200 OK\r\nLOCATION: ${location}\r\n\r\n`, port, address);
  });
  await new Promise<void>((resolve) => group.bind(0, '127.0.0.1', resolve));
  stop = new AbortController();
});
afterEach(() => {
  group.close();
  router.close();
});

const ask = () =>
  askRouterForAddress(stop.signal, {
    // The second address is of no network here, as after a cable was pulled.
    from: ['127.0.0.1', '192.0.2.200'],
    group: { address: '127.0.0.1', port: group.address().port },
  });

it('finds the router and reads its outer address', async () => {
  expect(await ask()).toBe('203.0.113.7');
});

it.each([
  ['description', () => (location = location.replace('127.0.0.1', 'localhost'))],
  ['control address', () => (control = `${router.url.replace('127.0.0.1', 'localhost')}/control`)],
])('asks nobody but the device that answered (%s elsewhere)', async (_, mislead) => {
  mislead();
  const answer = ask();
  setTimeout(() => stop.abort(), 300);
  expect(await answer).toBeUndefined();
  expect(router.requests.map(({ path }) => path)).not.toContain('/control');
});
