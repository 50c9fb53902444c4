import fs, { type FileHandle } from 'node:fs/promises';
import { untilReleased } from '../../../lib/rename-with-release';
import type { Track } from './track';

/**
 * Has players show so many frames of a new MP4 or MOV. FFmpeg cannot say that: it copies on to the next keyframe, and
 * may hide the last frame, when this is shown for a moment only.
 */
export async function endAfter(videoPath: string, result: Track, frames: number): Promise<void> {
  const times = [...result.times, ...result.laterTimes].map((seconds) => seconds * 1000);
  const [last = 0, next = last + 1] = times.slice(frames - 1);
  const reach = Math.min(last, times[result.frames - 1] ?? 0);
  const file = await untilReleased(() => fs.open(videoPath, 'r+'));
  try {
    await setLength(file, Math.floor(next), reach, 0, (await file.stat()).size);
  } finally {
    await file.close();
  }
}

/** Where boxes have a length. Only films of weeks have it elsewhere. */
const LENGTH_PLACES = new Map([
  ['mvhd', 24],
  ['tkhd', 28],
  ['elst', 16],
]);

/**
 * In all boxes of this part of the file that reach so far, in milliseconds: chapters and the time code must not go on
 * without the picture.
 */
async function setLength(
  file: FileHandle,
  length: number,
  reach: number,
  from: number,
  to: number,
): Promise<void> {
  const head = Buffer.alloc(32);
  for (let at = from, size = 0; at < to; at += Math.max(size, 8)) {
    await file.read(head, 0, head.length, at);
    size = head.readUInt32BE(0);
    if (size === 1) size = Number(head.readBigUInt64BE(8));
    const name = head.toString('latin1', 4, 8);
    if (['moov', 'trak', 'edts'].includes(name)) await setLength(file, length, reach, at + 8, at + size);
    const place = LENGTH_PLACES.get(name);
    if (place === undefined || head.readUInt32BE(place) < reach) continue;
    head.writeUInt32BE(length, place);
    await file.write(head, place, 4, at + place);
  }
}
