import { expect, it } from 'vitest';
import { lanAddresses } from './own-addresses';

it('lists the addresses that other devices can reach', () => {
  const address = (text: string, internal = false) => ({
    address: text,
    family: 'IPv4' as const,
    internal,
    netmask: '255.255.255.0',
    mac: '00:00:00:00:00:00',
    cidr: null,
  });
  const interfaces = {
    lo: [address('127.0.0.1', true)],
    'WSL (Hyper-V)': [address('192.168.9.1')],
    docker0: [address('192.168.8.1')],
    eth0: ['172.15.0.1', '172.16.0.1', '172.31.9.9', '172.32.0.1', '169.254.7.7', '172.20.10.4'].map((text) =>
      address(text),
    ),
    wlan0: [{ ...address('fe80::1'), family: 'IPv6' as const, scopeid: 1 }, address('10.0.0.5')],
  };
  expect(lanAddresses(interfaces)).toEqual(['172.15.0.1', '172.32.0.1', '172.20.10.4', '10.0.0.5']);
});
