import { createSocket, type RemoteInfo } from 'node:dgram';
import { httpRequest } from '../../lib/http-client';
import { ownNetworkAddresses } from './own-addresses';

/** Where routers listen for searches. */
const SEARCH_GROUP = { address: '239.255.255.250', port: 1900 };
const GATEWAY_TYPES = [1, 2].map((version) => `urn:schemas-upnp-org:device:InternetGatewayDevice:${version}`);

interface RouterSearch {
  /** The own addresses to search from. */
  from: string[];
  group: { address: string; port: number };
}

/**
 * Asks the router for the address that the internet sees; the first router that knows one answers. Waits until
 * the signal fires. It searches from a port of its own and not from port 1900, as most libraries do: another
 * program may hold that one.
 */
export function askRouterForAddress(signal: AbortSignal, search?: RouterSearch): Promise<string | undefined> {
  // One search for each network: with a VPN on, the default way leads past the router.
  const { from, group } = search ?? { from: ownNetworkAddresses(), group: SEARCH_GROUP };
  return new Promise((resolve) => {
    const asked = new Set<string>();
    const closings = from.map((address) =>
      searchRouters(address, group, (location) => {
        if (asked.has(location)) return;
        asked.add(location);
        // A router without an answer leaves the word to the next one.
        readExternalAddress(location, signal).then(
          (found) => found && finish(found),
          () => {},
        );
      }),
    );
    const finish = (found?: string) => {
      for (const close of closings.splice(0)) close();
      resolve(found);
    };
    if (signal.aborted || from.length === 0) finish();
    else signal.addEventListener('abort', () => finish(), { once: true });
  });
}

/** Reports the address of each router's description. Gives back what ends the search. */
function searchRouters(
  from: string,
  group: RouterSearch['group'],
  onFound: (location: string) => void,
): () => void {
  const socket = createSocket('udp4');
  let isOpen = true;
  const close = () => {
    if (isOpen) socket.close();
    isOpen = false;
  };
  // A network may vanish at any moment, with its address.
  socket.on('error', close);
  socket.on('message', (message, sender) => {
    const location = descriptionAddress(message.toString(), sender);
    if (location) onFound(location);
  });
  socket.bind(0, from, () => {
    try {
      socket.setMulticastInterface(from);
      for (const type of GATEWAY_TYPES) {
        const lines = [
          'M-SEARCH * HTTP/1.1',
          `HOST: ${group.address}:${group.port}`,
          'MAN: "ssdp:discover"',
          'MX: 1',
          `ST: ${type}`,
        ];
        socket.send(`${lines.join('\r\n')}\r\n\r\n`, group.port, group.address);
      }
    } catch {
      close();
    }
  });
  return close;
}

/**
 * Only an address of the router that has answered. Any device in the network can answer, and our own requests
 * to this computer would pass every gate.
 */
function descriptionAddress(message: string, sender: RemoteInfo): string | undefined {
  const location = /^location:\s*(\S+)/im.exec(message)?.[1];
  if (!location || !URL.canParse(location)) return undefined;
  return new URL(location).hostname === sender.address ? location : undefined;
}

async function readExternalAddress(location: string, signal: AbortSignal): Promise<string | undefined> {
  const description = await readText(location, { signal });
  for (const service of description.split('<service>').slice(1)) {
    const type = element(service, 'serviceType');
    const control = element(service, 'controlURL');
    if (!type || !control || !/:WAN(IP|PPP)Connection:\d+$/.test(type)) continue;
    const url = new URL(control, element(description, 'URLBase') || location);
    if (url.hostname !== new URL(location).hostname) continue;
    const answer = await readText(url.href, {
      signal,
      method: 'POST',
      headers: { 'Content-Type': 'text/xml; charset="utf-8"', SOAPAction: `"${type}#GetExternalIPAddress"` },
      body: question(type),
    });
    const address = element(answer, 'NewExternalIPAddress');
    if (address) return address;
  }
  return undefined;
}

function question(serviceType: string): string {
  return [
    '<?xml version="1.0"?>',
    '<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"',
    ' s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/">',
    `<s:Body><u:GetExternalIPAddress xmlns:u="${serviceType}"/></s:Body></s:Envelope>`,
  ].join('');
}

async function readText(url: string, options: Parameters<typeof httpRequest>[1]): Promise<string> {
  const answer = await httpRequest(url, { ...options, redirect: 'manual' });
  return answer.text();
}

function element(xml: string, name: string): string | undefined {
  return new RegExp(`<${name}[^<>]*>([^<]*)<`).exec(xml)?.[1]?.trim();
}
