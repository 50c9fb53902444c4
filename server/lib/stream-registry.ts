import type { Readable } from 'node:stream';
import { pathKey } from './path-key';

/**
 * The open preview reads of the library's files. An operation that replaces a file blocks it here first:
 * on Windows a file that is being read can be neither renamed nor deleted.
 */
const openStreams = new Map<string, Set<Readable>>();

/** How many operations hold each file, so that the end of one does not open it under another. */
const blocks = new Map<string, number>();

export function registerStream(filePath: string, stream: Readable): void {
  const key = pathKey(filePath);
  const streams = openStreams.get(key);
  if (streams) streams.add(stream);
  else openStreams.set(key, new Set([stream]));
}

export function unregisterStream(filePath: string, stream: Readable): void {
  const key = pathKey(filePath);
  const streams = openStreams.get(key);
  if (streams?.delete(stream) && streams.size === 0) openStreams.delete(key);
}

export function isBlocked(filePath: string): boolean {
  return blocks.has(pathKey(filePath));
}

/** Ends the open reads of each file and refuses new ones until as many `unblockPaths` have followed. */
export function blockPaths(filePaths: readonly string[]): void {
  for (const key of new Set(filePaths.map(pathKey))) {
    blocks.set(key, (blocks.get(key) ?? 0) + 1);
    const streams = openStreams.get(key);
    openStreams.delete(key);
    for (const stream of streams ?? []) stream.destroy();
  }
}

export function unblockPaths(filePaths: readonly string[]): void {
  for (const key of new Set(filePaths.map(pathKey))) {
    const remaining = (blocks.get(key) ?? 0) - 1;
    if (remaining > 0) blocks.set(key, remaining);
    else blocks.delete(key);
  }
}
