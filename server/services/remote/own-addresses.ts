import { networkInterfaces } from 'node:os';

/** This computer's IPv4 addresses in its networks, in the order of the operating system. */
export function ownNetworkAddresses(interfaces = networkInterfaces()): string[] {
  return Object.values(interfaces)
    .flatMap((addresses = []) => addresses)
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address);
}
