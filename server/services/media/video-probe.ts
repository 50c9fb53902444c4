import { RunLostError } from '../../lib/apart/run-apart';
import { debugLog } from '../../lib/logger/debug-log';
import { FFPROBE_BIN, spawnPromise, videoInput } from './ffmpeg';

/** What ffprobe tells about a video. All absent: the probe failed. */
export interface VideoInfo {
  /** Seconds. */
  duration?: number;
  width?: number;
  height?: number;
  codec?: string;
  fps?: number;
  /** Bits per second. */
  bitrate?: number;
  /** As the container spells it. */
  creationTime?: string;
  /** The curve of its brightness, as ffprobe names it. */
  transfer?: string;
}

interface ProbeAnswer {
  streams?: {
    width?: number;
    height?: number;
    codec_name?: string;
    r_frame_rate?: string;
    bit_rate?: string;
    color_transfer?: string;
  }[];
  format?: { duration?: string; bit_rate?: string; tags?: { creation_time?: string } };
}

/** Never fails. Takes no slot: a caller that probes many videos at once sets its own limit. */
export function probeVideoInfo(videoPath: string): Promise<VideoInfo> {
  return readVideoInfo(videoPath).catch(() => ({}));
}

/** The same, but fails with a `RunLostError` rather than take the video for a damaged one. */
export async function readVideoInfo(videoPath: string): Promise<VideoInfo> {
  try {
    const answer = await spawnPromise(FFPROBE_BIN, [
      ...['-show_entries', 'stream=width,height,codec_name,r_frame_rate,bit_rate,color_transfer'],
      ...['-show_entries', 'format=duration,bit_rate'],
      ...['-show_entries', 'format_tags=creation_time'],
      ...['-of', 'json', ...videoInput(videoPath)],
    ]);
    return factsIn(JSON.parse(answer) as ProbeAnswer);
  } catch (error) {
    debugLog('ffmpeg', `Cannot probe ${videoPath}:`, error);
    if (error instanceof RunLostError) throw error;
    return {};
  }
}

/** Whether the video has sound; fails when that cannot be told. */
export async function readHasAudio(videoPath: string): Promise<boolean> {
  const audioStreams = await spawnPromise(FFPROBE_BIN, [
    ...['-select_streams', 'a', '-show_entries', 'stream=codec_type'],
    ...['-of', 'csv=p=0', ...videoInput(videoPath)],
  ]);
  return audioStreams.trim() !== '';
}

/** Whether any video can be looked at. */
export function canProbe(): Promise<boolean> {
  return spawnPromise(FFPROBE_BIN, ['-version']).then(
    () => true,
    () => false,
  );
}

/** For callers to whom a video that cannot be read is as good as a silent one. Never fails. */
export function hasAudioTrack(videoPath: string): Promise<boolean> {
  return readHasAudio(videoPath).catch(() => false);
}

/** The frame rate that ffprobe writes as "30000/1001" or "25", to two decimals. */
export function parseFraction(text: string | undefined): number | undefined {
  const rate = parseExactRate(text);
  if (rate === undefined || !text?.includes('/')) return rate;
  return Math.round(rate * 100) / 100 || undefined;
}

/** The same without rounding, for reckoning with it. */
export function parseExactRate(text = ''): number | undefined {
  const pieces = text.split('/').map(Number.parseFloat);
  const [numerator = Number.NaN, denominator = Number.NaN] = pieces.length === 2 ? pieces : [pieces[0], 1];
  return numerator > 0 && denominator > 0 ? numerator / denominator : undefined;
}

export function positiveNumber(text: string | undefined): number | undefined {
  const value = Number(text);
  return value > 0 ? value : undefined;
}

function factsIn({ streams = [], format = {} }: ProbeAnswer): VideoInfo {
  const video = streams.find((stream) => stream.width);
  const info: VideoInfo = {
    duration: positiveNumber(format.duration),
    width: video?.width,
    height: video?.height,
    codec: video?.codec_name,
    fps: parseFraction(video?.r_frame_rate),
    bitrate: wholeNumber(video?.bit_rate) ?? wholeNumber(format.bit_rate),
    creationTime: format.tags?.creation_time,
    transfer: video?.color_transfer,
  };
  return Object.fromEntries(Object.entries(info).filter(([, value]) => value !== undefined));
}

function wholeNumber(text: string | undefined): number | undefined {
  return Number.parseInt(text ?? '', 10) || undefined;
}
