import { debugError } from '../../../lib/logger/debug-log';
import { FFPROBE_BIN, spawnPromise } from '../ffmpeg';
import { parseExactRate, parseFraction, positiveNumber } from '../video-probe';

/** What the frame-rate fix has to know about a video. */
export interface FixProbe {
  /** False when ffprobe gave no answer. */
  ok: boolean;
  /** To two decimals. */
  fps?: number;
  exactFps?: number;
  codec?: string;
  hasAudio: boolean;
  /** Frames are stored in another order than they are shown in. */
  hasReorderedFrames?: boolean;
  /** Seconds; only when asked for. */
  duration?: number;
  /** Whole degrees, with the sign that ffprobe gives them. */
  rotation?: number;
}

interface ProbeStream {
  codec_type?: string;
  codec_name?: string;
  r_frame_rate?: string;
  avg_frame_rate?: string;
  has_b_frames?: number;
  side_data_list?: { rotation?: unknown }[];
  tags?: { rotate?: string };
}

/** Never fails. */
export async function probeForFix(videoPath: string, withDuration = false): Promise<FixProbe> {
  try {
    const entries = 'codec_type,codec_name,r_frame_rate,avg_frame_rate,has_b_frames';
    const answer = await spawnPromise(FFPROBE_BIN, [
      ...['-v', 'quiet', '-show_entries', `stream=${entries}`],
      ...['-show_entries', 'stream_side_data=rotation', '-show_entries', 'stream_tags=rotate'],
      ...(withDuration ? ['-show_entries', 'format=duration'] : []),
      ...['-of', 'json', videoPath],
    ]);
    const { streams = [], format } = JSON.parse(answer) as {
      streams?: ProbeStream[];
      format?: { duration?: string };
    };
    const video = streams.find((stream) => stream.codec_type === 'video');
    return {
      ok: true,
      // Some containers know the average only.
      fps: parseFraction(video?.r_frame_rate) ?? parseFraction(video?.avg_frame_rate),
      exactFps: parseExactRate(video?.r_frame_rate) ?? parseExactRate(video?.avg_frame_rate),
      codec: video?.codec_name,
      hasAudio: streams.some((stream) => stream.codec_type === 'audio'),
      hasReorderedFrames: (video?.has_b_frames ?? 0) > 0,
      duration: positiveNumber(format?.duration),
      rotation: video && parseRotation(video),
    };
  } catch (error) {
    debugError('fps-fix', `Cannot probe ${videoPath}:`, error);
    return { ok: false, hasAudio: false };
  }
}

function parseRotation({ side_data_list = [], tags }: ProbeStream): number | undefined {
  const rotations = side_data_list.map(({ rotation }) => rotation);
  const rotation =
    rotations.find((value) => typeof value === 'number') ?? Number.parseInt(tags?.rotate ?? '', 10);
  return Number.isNaN(rotation) ? undefined : rotation;
}
