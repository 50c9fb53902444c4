import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { withDraft } from '../../lib/drafts';
import { debugLog } from '../../lib/logger/debug-log';
import { FFMPEG_BIN, ffmpegSlots, spawnForBytes, videoInput } from './ffmpeg';
import { isWhite } from './picture';
import { probeVideoInfo } from './video-probe';

/** A frame of white smoke on a transparent ground is all white, for JPEG knows no transparency. */
const ON_GREY = ',split[a][b];[a]drawbox=t=fill:color=gray:replace=1[c];[c][b]overlay=format=auto';

/**
 * Saves one frame as a JPEG that fits into a square of `size` pixels. A negative seek means the very first
 * frame, without looking for a position. The signal keeps it from being begun, but does not end it.
 */
export async function extractFrame(
  videoPath: string,
  outputPath: string,
  seekSeconds = 1,
  size = 256,
  signal?: AbortSignal,
): Promise<void> {
  const picture = await ffmpegSlots.run(videoPath, async () => {
    signal?.throwIfAborted();
    const take = (ground = '') =>
      spawnForBytes(FFMPEG_BIN, [
        ...['-threads', '1'],
        ...(seekSeconds >= 0 ? ['-ss', String(Number(seekSeconds.toFixed(6)))] : []),
        ...[...videoInput(videoPath), '-map', '0:v:0', '-frames:v', '1'],
        ...['-vf', `scale=${size}:${size}:force_original_aspect_ratio=decrease${ground}`],
        ...['-q:v', '4', '-c:v', 'mjpeg', '-f', 'image2pipe', '-'],
      ]);
    const frame = await take();
    return frame.length > 0 && (await isWhite(frame)) ? take(ON_GREY) : frame;
  });
  // A position behind the last frame is no failure to FFmpeg.
  if (picture.length === 0) throw new Error(`No frame at ${seekSeconds} s of ${videoPath}`);
  // To a full disk FFmpeg would write an empty file, and call that a success.
  await withDraft(outputPath, () => writeFile(outputPath, picture));
}

/**
 * Evenly spaced frames in the order of time, as temporary files that the caller deletes. Frames that cannot be
 * taken are left out; a video of unknown length gives one at most.
 */
export async function extractKeyframes(videoPath: string, count = 5, size = 768): Promise<string[]> {
  const { duration = 0 } = await probeVideoInfo(videoPath);
  const attempts = duration > 0 ? count : Math.min(count, 1);
  const frames: string[] = [];
  for (let i = 1; i <= attempts; i++) {
    const output = `${tmpdir()}/vframe-${uniqueTime()}-${i}.jpg`;
    try {
      await extractFrame(videoPath, output, (duration * i) / (count + 1), size);
      frames.push(output);
    } catch (error) {
      debugLog('ffmpeg', `Keyframe ${i}/${count} failed:`, error);
    }
  }
  return frames;
}

let lastTime = 0;

/** The time in milliseconds, never the same one twice: two videos may be taken apart at once. */
function uniqueTime(): number {
  lastTime = Math.max(Date.now(), lastTime + 1);
  return lastTime;
}
