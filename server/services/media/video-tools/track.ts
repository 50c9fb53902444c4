import { FFMPEG_BIN, FFPROBE_BIN, spawnLong, videoInput } from '../ffmpeg';

/** What a player shows of a video's first track. */
export interface Track {
  frames: number;
  /** Seconds. */
  duration: number;
  /** When each frame is shown, in seconds and in that order. */
  times: Float64Array;
  /** The same of the frames behind them that are hidden. */
  laterTimes: Float64Array;
  /** A cut without encoding leaves frames in the file, and tells players to pass them over. */
  hasHiddenFrames: boolean;
  /** One for each frame that is shown, in the order of storage. Uncompressed frames all have the same size. */
  checksums: string[];
  /** What the first two look like when they are decoded. Empty if FFmpeg can show nothing of the video. */
  pictures: string;
  /** The FFmpeg arguments before it as an input that keep those hidden, also where sound begins before the picture. */
  startArgs: string[];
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

interface Packet {
  pts_time?: string;
  dts_time?: string;
  flags: string;
  data_hash: string;
  side_data_list?: { side_data_type?: string }[];
}

/** Goes through the whole file: the numbers in its head count hidden frames too. Only two pictures are decoded. */
export async function readTrack(videoPath: string): Promise<Track> {
  const answer = await spawnLong(FFPROBE_BIN, [
    ...['-select_streams', 'v:0', '-show_entries', 'packet=pts_time,dts_time,flags,data_hash'],
    // The fastest: a second for 10 GB.
    ...['-show_data_hash', 'adler32', '-show_entries', 'packet_side_data=side_data_type'],
    ...['-show_entries', `stream=sample_aspect_ratio,display_aspect_ratio,${Object.keys(COLOUR_OPTIONS)}`],
    ...['-of', 'json=compact=1', ...videoInput(videoPath)],
  ]);
  const { packets = [], streams: [look = {}] = [] } = JSON.parse(answer) as {
    packets?: Packet[];
    streams?: Look[];
  };
  const shown = packets.filter(({ flags }) => !flags.includes('D'));
  const times = timesOf(shown);
  const [first = 0, last = 0] = [times[0], times.at(-1)];
  const hiddenTimes = timesOf(packets.filter(({ flags }) => flags.includes('D')));
  // FFmpeg would write the later parts as if they were encoded like the first.
  const isEncodedAnew = packets.some(({ side_data_list = [] }) =>
    side_data_list.some(({ side_data_type }) => side_data_type === 'New Extradata'),
  );
  if (isEncodedAnew || hiddenTimes.some((time) => time >= first && time <= last)) {
    throw new Error('This video is put together from several parts. Export it as a new one first');
  }
  // The last frame is shown for about as long as the others.
  const duration = times.length > 1 ? ((last - first) * times.length) / (times.length - 1) : 0;
  return {
    frames: shown.length,
    duration,
    times,
    laterTimes: hiddenTimes.filter((time) => time > last),
    hasHiddenFrames: hiddenTimes.length > 0,
    checksums: shown.map(({ data_hash }) => data_hash),
    pictures: await readPictures(videoPath),
    startArgs: hiddenTimes.length > 0 ? ['-copyts', '-itsoffset', String(-first)] : [],
    colourArgs: colourArgsOf(look),
    shapeArgs: shapeArgsOf(look),
  };
}

async function readPictures(videoPath: string): Promise<string> {
  const list = await spawnLong(FFMPEG_BIN, [
    // Several threads would each take a frame before the first is told.
    ...['-threads', '1', '-noautorotate', ...videoInput(videoPath), '-map', '0:v:0'],
    ...['-frames:v', '2', '-vsync', 'passthrough', '-f', 'framemd5', '-'],
  ]).catch(() => '');
  // The times before the checksums may differ.
  return (list.match(/\b[\da-f]{32}$/gm) ?? []).join();
}

function timesOf(packets: Packet[]): Float64Array {
  return Float64Array.from(packets, (packet) => Number(packet.pts_time ?? packet.dts_time))
    .filter(Number.isFinite)
    .sort();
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

export function assertSameTrack(result: Track, wanted: Track): void {
  if (result.frames === 0 || result.frames !== wanted.frames) {
    throw new Error(`The new video has ${result.frames} instead of ${wanted.frames} frames`);
  }
  // With frames before and behind them the number alone proves nothing.
  if (wanted.hasHiddenFrames && result.checksums.join() !== wanted.checksums.join()) {
    throw new Error('The new video begins with another frame');
  }
  if (wanted.pictures && result.pictures !== wanted.pictures) {
    throw new Error('The new video does not show the same pictures');
  }
  if (Math.abs(result.duration - wanted.duration) > DURATION_TOLERANCE_S) {
    throw new Error(
      `The new video lasts ${result.duration.toFixed(2)} instead of ${wanted.duration.toFixed(2)} seconds`,
    );
  }
}
