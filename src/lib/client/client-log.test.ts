import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Route, serve } from '../../../tests/page/serve';
import {
  type ClientLogEntry,
  configureClientLogging,
  createClientLogger,
  createLogShipper,
  type LogShipper,
  shouldShipLog,
} from './client-log';

let shipper: LogShipper;
const post = vi.fn<Route>(() => ({}));

beforeEach(() => {
  vi.useFakeTimers();
  serve({ '*': post });
  configureClientLogging({ enabled: true, domains: [] });
  shipper = createLogShipper();
  shipper.start();
});

afterEach(() => {
  shipper.stop();
  post.mockClear();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const logger = (domain: 'files' | 'adobe' = 'files') =>
  createClientLogger({ domain, enqueue: shipper.enqueue });
const sentBy = (call: number): ClientLogEntry[] =>
  JSON.parse(String(post.mock.calls[call]?.[2].body)).entries;

it.each([
  // switch, selection, level, domain, ships
  [false, '', 'info', 'files', false],
  [false, '', 'error', 'files', true],
  [false, '', 'warn', 'adobe', true],
  [true, 'db', 'info', 'files', false],
  [true, 'db', 'info', 'db', true],
  [true, '', 'info', 'watcher', true],
  [true, 'db, jobs', 'info', 'files', true],
] as const)('enabled=%s domains="%s": %s on %s ships: %s', (enabled, tags, level, domain, ships) => {
  configureClientLogging({ enabled, domains: tags.split(',').filter(Boolean) });
  expect(shouldShipLog(level, domain)).toBe(ships);
});

it('waits for the timer, for fifty entries or for an error', () => {
  logger().info('one');
  expect(post).not.toHaveBeenCalled();
  vi.advanceTimersByTime(5000);
  expect(sentBy(0).map(({ message }) => message)).toEqual(['one']);

  for (let at = 0; at < 50; at++) logger().info('many');
  expect(sentBy(1)).toHaveLength(50);

  logger().warn('before');
  logger().error('broken');
  expect(sentBy(2).map(({ message }) => message)).toEqual(['before', 'broken']);
  vi.advanceTimersByTime(5000);
  expect(post).toHaveBeenCalledTimes(3);
});

it('merges contexts and lifts the operation out of them', () => {
  const child = logger().child({ op: 'scan', run: 1 }).child({ run: 2, step: 'a' });
  child.info('named');
  child.error('not a text', { op: 7, step: 'b' });
  const [named, unnamed] = sentBy(0);
  expect(named).toMatchObject({ op: 'scan', context: { run: 2, step: 'a' }, source: 'renderer' });
  expect(named?.context).not.toHaveProperty('op');
  expect(unnamed).not.toHaveProperty('op');
  expect(unnamed?.context).toEqual({ run: 2, step: 'b' });
});

it('writes an object that comes twice in a batch only once, and drops a batch it cannot write', () => {
  const shared = { name: 'x' };
  logger().info('first', { shared });
  logger().error('second', { shared });
  expect(sentBy(0).map(({ context }) => context.shared)).toEqual([{ name: 'x' }, '[Circular]']);

  expect(() => logger().error('huge', { size: 1n })).not.toThrow();
  expect(post).toHaveBeenCalledTimes(1);
});

it('sends what waits when the page goes away, by request where the beacon is refused', () => {
  const sendBeacon = vi.fn(() => true);
  vi.stubGlobal('navigator', { sendBeacon });
  logger().info('leaving');
  window.dispatchEvent(new Event('pagehide'));
  expect(sendBeacon).toHaveBeenCalledWith('/api/client-log', expect.any(Blob));
  expect(post).not.toHaveBeenCalled();

  sendBeacon.mockReturnValue(false);
  logger().info('leaving again');
  window.dispatchEvent(new Event('pagehide'));
  expect(post.mock.calls[0]?.[2]).toMatchObject({ keepalive: true });
});
