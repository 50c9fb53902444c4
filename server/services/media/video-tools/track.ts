import { FFPROBE_BIN, spawnLong, videoInput } from '../ffmpeg';

/** What a player shows of a video's first track. */
export interface Track {
  frames: number;
  /** Seconds. */
  duration: number;
  /** A cut without encoding leaves frames in the file, and tells players to pass them over. */
  hasHiddenFrames: boolean;
  /** The FFmpeg arguments that say how its colours are meant. */
  colourArgs: string[];
  /** And those for the shape of its pixels, which need not be squares. */
  shapeArgs: string[];
}

const COLOUR_OPTIONS = {
  color_primaries: '-color_primaries',
  color_transfer: '-color_trc',
  color_space: '-colorspace',
} as const;

/** For others ffprobe and FFmpeg have two names. */
const COLOUR_NAMES = /^(bt709|smpte170m|bt2020(nc)?|smpte2084|arib-std-b67|smpte43[12])$/;

type Look = Partial<
  Record<keyof typeof COLOUR_OPTIONS | 'sample_aspect_ratio' | 'display_aspect_ratio', string>
>;

/** Goes through the whole file, without decoding: the numbers in its head count hidden frames too. */
export async function readTrack(videoPath: string): Promise<Track> {
  const answer = await spawnLong(FFPROBE_BIN, [
    ...['-select_streams', 'v:0', '-show_entries', 'packet=pts_time,dts_time,flags'],
    ...['-show_entries', `stream=sample_aspect_ratio,display_aspect_ratio,${Object.keys(COLOUR_OPTIONS)}`],
    ...['-of', 'json=compact=1', ...videoInput(videoPath)],
  ]);
  const { packets = [], streams: [look = {}] = [] } = JSON.parse(answer) as {
    packets?: { pts_time?: string; dts_time?: string; flags: string }[];
    streams?: Look[];
  };
  const shown = packets.filter(({ flags }) => !flags.includes('D'));
  const times = Float64Array.from(shown, (packet) => Number(packet.pts_time ?? packet.dts_time))
    .filter(Number.isFinite)
    .sort();
  // The last frame is shown for about as long as the others.
  const duration = times.length > 1 ? ((times.at(-1)! - times[0]!) * times.length) / (times.length - 1) : 0;
  return {
    frames: shown.length,
    duration,
    hasHiddenFrames: shown.length < packets.length,
    colourArgs: colourArgsOf(look),
    shapeArgs: shapeArgsOf(look),
  };
}

function colourArgsOf(look: Look): string[] {
  return Object.entries(COLOUR_OPTIONS).flatMap(([name, option]) => {
    const value = look[name as keyof Look] ?? '';
    return COLOUR_NAMES.test(value) ? [option, value] : [];
  });
}

function shapeArgsOf({
  sample_aspect_ratio: pixel = '',
  display_aspect_ratio: picture = '',
}: Look): string[] {
  const isKnown = [pixel, picture].every((ratio) => /^[1-9]\d*:[1-9]\d*$/.test(ratio));
  return isKnown && pixel !== '1:1' ? ['-aspect', picture] : [];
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
