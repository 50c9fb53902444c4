import { debugError } from '../../../lib/logger/debug-log';
import { FFPROBE_BIN, spawnPromise, videoInput } from '../ffmpeg';
import { parseExactRate, parseFraction, positiveNumber } from '../video-probe';

/** What the frame-rate fix has to know about a video. */
export interface FixProbe {
  /** False when ffprobe gave no answer. */
  ok: boolean;
  /** To two decimals. */
  fps?: number;
  /** The frames are not all shown for the same time; the rate is their average. */
  isUneven?: boolean;
  codec?: string;
  /** The name under which the container has the codec, where it has several for one. */
  codecTag?: string;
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
  codec_tag_string?: string;
  r_frame_rate?: string;
  avg_frame_rate?: string;
  has_b_frames?: number;
  side_data_list?: { rotation?: unknown }[];
  tags?: { rotate?: string };
}

/** Never fails. */
export async function probeForFix(videoPath: string, withDuration = false): Promise<FixProbe> {
  try {
    const entries = 'codec_type,codec_name,codec_tag_string,r_frame_rate,avg_frame_rate,has_b_frames';
    const answer = await spawnPromise(FFPROBE_BIN, [
      ...['-v', 'quiet', '-show_entries', `stream=${entries}`],
      ...['-show_entries', 'stream_side_data=rotation', '-show_entries', 'stream_tags=rotate'],
      ...(withDuration ? ['-show_entries', 'format=duration'] : []),
      ...['-of', 'json', ...videoInput(videoPath)],
    ]);
    const { streams = [], format } = JSON.parse(answer) as {
      streams?: ProbeStream[];
      format?: { duration?: string };
    };
    const video = streams.find((stream) => stream.codec_type === 'video');
    const isUneven = video !== undefined && hasUnevenFrames(video);
    // Some containers know the average only.
    const rate =
      isUneven || !parseExactRate(video?.r_frame_rate) ? video?.avg_frame_rate : video?.r_frame_rate;
    return {
      ok: true,
      fps: parseFraction(rate),
      isUneven,
      codec: video?.codec_name,
      codecTag: video?.codec_tag_string,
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

/**
 * Phones film slower in the dark. The rate of such a video is then told as the finest one into which all its times
 * fit: 120 for a clip that changes between 24 and 30.
 */
function hasUnevenFrames({ r_frame_rate, avg_frame_rate }: ProbeStream): boolean {
  const [finest, average] = [parseExactRate(r_frame_rate), parseExactRate(avg_frame_rate)];
  return finest !== undefined && average !== undefined && finest > average * 1.2;
}

function parseRotation({ side_data_list = [], tags }: ProbeStream): number | undefined {
  const rotations = side_data_list.map(({ rotation }) => rotation);
  const rotation =
    rotations.find((value) => typeof value === 'number') ?? Number.parseInt(tags?.rotate ?? '', 10);
  return Number.isNaN(rotation) ? undefined : rotation;
}
