import { availableParallelism } from 'node:os';

const cores = availableParallelism();

/**
 * Each file that is asked of a share holds one of Node's threads, also while the share does not answer, and by itself Node
 * has four. Windows sets 8 MB aside for each, other systems nothing.
 */
const threads = process.platform === 'win32' ? Math.max(32, 2 * cores) : 128;

/** For the environment of the program: these count only when they are set before the process starts. */
export const threadPool = {
  UV_THREADPOOL_SIZE: process.env.UV_THREADPOOL_SIZE ?? String(threads),
  // Pictures are drawn in any of the threads. On Linux each would keep memory of its own for them.
  MALLOC_ARENA_MAX: process.env.MALLOC_ARENA_MAX ?? String(Math.max(8, cores)),
};
