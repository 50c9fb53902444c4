import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { leavesPage, openExternal, openTabElsewhere } from './menu-links';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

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

it.skipIf(process.platform === 'win32')("a tab of a Mac's window never goes back to the system", () => {
  const app = mkdtempSync(join(homedir(), 'Google Chrome '));
  const program = join(`${app}.app`, 'Contents/MacOS/Google Chrome');
  mkdirSync(dirname(program), { recursive: true });
  writeFileSync(program, '', { mode: 0o755 });
  vi.stubEnv('CVO_CHROME', program);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const start = vi.fn();
  openTabElsewhere('https://example.com/a', start);
  openTabElsewhere('mailto:a@example.com', start);
  expect(start.mock.calls).toEqual([
    ['open', ['-n', '-a', `${app}.app`, '--args', 'https://example.com/a']],
    ['open', ['mailto:a@example.com']],
  ]);
});
