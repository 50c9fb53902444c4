import type { Readable } from 'node:stream';
import { isKeyAtOrUnder } from '../../common/paths';
import { pathKey } from './path-key';

/**
 * The open preview reads of the library's files. An operation that replaces a file or moves a folder blocks it here
 * first: Windows replaces no file that is being read, and moves no folder with such a file in it.
 */
const openStreams = new Map<string, Set<Readable>>();

/** How many operations hold each file or folder, so that the end of one does not open it under another. */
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
  if (blocks.size === 0) return false;
  const key = pathKey(filePath);
  return [...blocks.keys()].some((blocked) => isKeyAtOrUnder(key, blocked));
}

/**
 * Ends the open reads of each file, or of all below a folder, and refuses new ones until as many `unblockPaths` have
 * followed.
 */
export function blockPaths(paths: readonly string[]): void {
  for (const key of new Set(paths.map(pathKey))) {
    blocks.set(key, (blocks.get(key) ?? 0) + 1);
    for (const [file, streams] of openStreams) {
      if (!isKeyAtOrUnder(file, key)) continue;
      openStreams.delete(file);
      for (const stream of streams) stream.destroy();
    }
  }
}

export function unblockPaths(paths: readonly string[]): void {
  for (const key of new Set(paths.map(pathKey))) {
    const remaining = (blocks.get(key) ?? 0) - 1;
    if (remaining > 0) blocks.set(key, remaining);
    else blocks.delete(key);
  }
}
