import { FFPROBE_BIN, spawnLong, videoInput } from '../ffmpeg';

/** What a player shows of a video's first track. */
export interface Track {
  frames: number;
  /** Seconds. */
  duration: number;
  /** A cut without encoding leaves frames in the file, and tells players to pass them over. */
  hasHiddenFrames: boolean;
}

/** Goes through the whole file, without decoding: the numbers in its head count hidden frames too. */
export async function readTrack(videoPath: string): Promise<Track> {
  const answer = await spawnLong(FFPROBE_BIN, [
    ...['-v', 'error', '-select_streams', 'v:0', '-show_entries', 'packet=pts_time,dts_time,flags'],
    ...['-of', 'json=compact=1', ...videoInput(videoPath)],
  ]);
  const { packets = [] } = JSON.parse(answer) as {
    packets?: { pts_time?: string; dts_time?: string; flags: string }[];
  };
  const shown = packets.filter(({ flags }) => !flags.includes('D'));
  const times = Float64Array.from(shown, (packet) => Number(packet.pts_time ?? packet.dts_time))
    .filter(Number.isFinite)
    .sort();
  // The last frame is shown for about as long as the others.
  const duration = times.length > 1 ? ((times.at(-1)! - times[0]!) * times.length) / (times.length - 1) : 0;
  return { frames: shown.length, duration, hasHiddenFrames: shown.length < packets.length };
}

/** Containers round their times. */
const DURATION_TOLERANCE_S = 0.1;

export function assertSameTrack(result: Track, wanted: Pick<Track, 'frames' | 'duration'>): void {
  if (result.frames === 0 || result.frames !== wanted.frames) {
    throw new Error(`The new video has ${result.frames} instead of ${wanted.frames} frames`);
  }
  if (Math.abs(result.duration - wanted.duration) > DURATION_TOLERANCE_S) {
    throw new Error(
      `The new video lasts ${result.duration.toFixed(2)} instead of ${wanted.duration.toFixed(2)} seconds`,
    );
  }
}
