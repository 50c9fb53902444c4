import { availableParallelism } from 'node:os';

/**
 * For the environment of the program. Node makes thumbnails in a pool of four threads, which leaves the other
 * cores idle; the pool's size counts only when it is set before the process starts.
 */
export const threadPool = {
  UV_THREADPOOL_SIZE: process.env.UV_THREADPOOL_SIZE ?? String(Math.max(8, availableParallelism())),
};
