import { expect, it, vi } from 'vitest';
import { leavesPage, openExternal } from './menu-links';

it.each([
  ['https://example.com/', true],
  ['http://localhost:5123/', true],
  ['https://localhost:5123/other?x=1', false],
  ['mailto:a@example.com', false],
  ['blob:https://localhost:5123/1', false],
  ['no address', false],
])('%s leaves the page: %s', (target, leaves) => {
  expect(leavesPage(target, 'https://localhost:5123/')).toBe(leaves);
});

it.each([
  ['https://example.com/a b?x="1"', 'https://example.com/a%20b?x=%221%22'],
  ['mailto:a@example.com?subject=Hi there', 'mailto:a@example.com?subject=Hi%20there'],
  ['file:///etc/passwd', undefined],
  ['--version', undefined],
  ['javascript:alert(1)', undefined],
])('hands %s on as %s', (url, address) => {
  const start = vi.fn();
  openExternal(url, start);
  expect(start.mock.calls.map(([, args]) => args.at(-1))).toEqual(address ? [address] : []);
});
