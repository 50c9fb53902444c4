import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, it } from 'vitest';
import { blockPaths, isBlocked, registerStream, unblockPaths, unregisterStream } from './stream-registry';

const openRead = () => new Readable({ read() {} });

it('ends every open read of a blocked file, however its path is spelled, and no other', () => {
  const [first, second, finished, other] = [openRead(), openRead(), openRead(), openRead()];
  registerStream('/Videos/clip.mp4', first);
  registerStream('/Videos/clip.mp4', second);
  registerStream('/Videos/clip.mp4', finished);
  registerStream('/Videos/other.mp4', other);
  unregisterStream('/Videos/clip.mp4', finished);

  blockPaths(['/Videos/mute/..//CLIP.mp4']);
  expect([first, second, finished, other].map((stream) => stream.destroyed)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(isBlocked('/Videos/clip.mp4')).toBe(true);
  expect(isBlocked(join('/Videos', 'other.mp4'))).toBe(false);

  // The route still reports the end of a read that the block has ended.
  unregisterStream('/Videos/clip.mp4', first);
  unblockPaths(['/Videos/clip.mp4']);
  expect(isBlocked('/Videos/clip.mp4')).toBe(false);
});

it('keeps a file blocked until every operation on it has ended', () => {
  const path = '/Videos/twice.mp4';
  blockPaths([path]);
  blockPaths([path, path]);
  unblockPaths([path]);
  expect(isBlocked(path)).toBe(true);
  unblockPaths([path, path]);
  expect(isBlocked(path)).toBe(false);
  unblockPaths([path]);
  blockPaths([path]);
  expect(isBlocked(path)).toBe(true);
  unblockPaths([path]);
});
