import { monitorEventLoopDelay } from 'node:perf_hooks';
import { createServer } from '../server/app';
import { makeRunsInstant } from './instant-runs';
import type { ServerState } from './running-server';

/* The server in a process of its own, as users run it, which tells its parent how it is. */

const running = await createServer({ port: 0, staticDir: process.argv[2] });
const delays = monitorEventLoopDelay({ resolution: 1 });
delays.enable();

process.on('message', (wish) => {
  if (wish === 'instant-runs') makeRunsInstant();
  const state: ServerState = { longestHold: delays.max / 1e6, memory: process.memoryUsage.rss() };
  delays.reset();
  process.send?.(state);
});
process.once('disconnect', () => running.shutdown().finally(() => process.exit()));
process.send?.({ port: running.port });
