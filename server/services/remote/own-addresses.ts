import { networkInterfaces } from 'node:os';

/** This computer's IPv4 addresses in its networks, in the order of the operating system. */
export function ownNetworkAddresses(interfaces = networkInterfaces()): string[] {
  return Object.values(interfaces)
    .flatMap((addresses = []) => addresses)
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address);
}

const VIRTUAL_INTERFACE = /^(vmware|vmnet|veth|docker|br-|virbr|vbox|hyper-v|wsl|ham)/i;
/**
 * 172.16.0.0/12 belongs to containers and virtual machines nearly everywhere, but for the addresses that an iPhone's
 * hotspot gives; 169.254.0.0/16 to no network.
 */
const UNREACHABLE_ADDRESS = /^(172\.(?!20\.10\.)(1[6-9]|2\d|3[01])|169\.254)\./;

/** Those under which other devices of the local network can open the page. */
export function lanAddresses(interfaces = networkInterfaces()): string[] {
  const physical = Object.entries(interfaces).filter(([name]) => !VIRTUAL_INTERFACE.test(name));
  return ownNetworkAddresses(Object.fromEntries(physical)).filter(
    (address) => !UNREACHABLE_ADDRESS.test(address),
  );
}
