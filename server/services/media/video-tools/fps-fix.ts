import { rm } from 'node:fs/promises';
import {
  isAcceptedFrameRate,
  isSameFrameRate,
  nearestTargetFrameRate,
} from '../../../../common/library/frame-rates';
import type { FpsFixPreviewRow, FpsFixResult } from '../../../../common/library/operation-results';
import { withDraft } from '../../../lib/drafts';
import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { getProcessingStateForFiles } from '../../status-controller/queue/processing-state';
import { FFMPEG_BIN, ffmpegSlots, spawnLong, videoInput } from '../ffmpeg';
import { updateVideoInfo } from '../stored-video-info';
import type { VideoInfo } from '../video-probe';
import { type FixProbe, probeForFix } from './fps-probe';
import {
  COPY_TRACK,
  keepFacts,
  type LibrarySteps,
  type ReplaceOption,
  writeStagedVideo,
} from './staged-video';
import type { Track } from './track';

/*
 * Agencies refuse videos whose frame rate is not one of the broadcast rates; phones record at rates such as 29.92.
 * The fix gives every frame a new time at the nearest whole rate, without encoding anything again. The clip then
 * runs a little faster or slower, so its sound is dropped.
 */

const BSF_BY_CODEC = new Map([
  ['h264', 'h264_mp4toannexb'],
  ['hevc', 'hevc_mp4toannexb'],
]);

/** Players take the rate of an MKV from the stream in it. H.264 counts fields there, two for each frame. */
const RATE_BSF_BY_CODEC = new Map([
  ['h264', (target: number) => `h264_metadata=tick_rate=${2 * target}`],
  ['hevc', (target: number) => `hevc_metadata=tick_rate=${target}`],
]);

const isMkv = (videoPath: string) => /\.mkv$/i.test(videoPath);

type FpsDecision = { action: 'skip' } | { action: 'fix'; target: number };

export function resolveFpsTarget(fps: number): FpsDecision {
  if (isAcceptedFrameRate(fps)) return { action: 'skip' };
  return { action: 'fix', target: nearestTargetFrameRate(fps) };
}

/** One row for each path, in order. Never fails. */
export async function previewFpsFix(paths: readonly string[]): Promise<FpsFixPreviewRow[]> {
  const locked = getProcessingStateForFiles([...paths]);
  const rows: FpsFixPreviewRow[] = [];
  for (const path of paths) {
    const fileName = path.split(/[\\/]/).at(-1) ?? path;
    rows.push({
      path,
      fileName,
      ...(locked.has(path)
        ? { action: 'excluded', reason: 'locked' }
        : classifyRow(path, await ffmpegSlots.run(path, () => probeForFix(path, true)))),
    });
  }
  return rows;
}

/** Retimes one video, also one whose rate was accepted already. Every failure is told in the result. */
export async function fixVideoFps(
  videoPath: string,
  target: number,
  library: LibrarySteps,
  options: ReplaceOption = {},
): Promise<FpsFixResult> {
  try {
    const probe = await probeEligible(videoPath);
    let newFacts: VideoInfo = {};
    const finalPath = await writeStagedVideo(
      videoPath,
      'fpsfix',
      library,
      options,
      (output, dateArgs, track) =>
        ffmpegSlots.run(videoPath, () => retime(videoPath, output, probe, track, target, dateArgs)),
      async (output) => {
        newFacts = await probeResult(output, target);
      },
    );
    const refreshed = refreshDbMetadata(finalPath, newFacts);
    const mode = options.replaceOriginal ? 'replaced' : 'copy';
    debugLog('fps-fix', `${videoPath} → ${target} fps (${mode}, refreshed: ${refreshed})`);
    return { path: videoPath, ok: true, refreshed };
  } catch (error) {
    debugLog('fps-fix', `${videoPath} → ${target} fps failed:`, error);
    return { path: videoPath, ok: false, error: errorText(error) };
  }
}

type Classification = Omit<FpsFixPreviewRow, 'path' | 'fileName'>;

function classifyRow(videoPath: string, probe: FixProbe): Classification {
  const { fps, codec, duration, hasAudio } = probe;
  if (!fps) return { action: 'excluded', reason: 'probe_failed' };
  const facts = { currentFps: fps, ...(duration && { durationSecs: duration }) };
  if (!BSF_BY_CODEC.has(codec ?? '')) return { ...facts, action: 'excluded', reason: 'unsupported_codec' };
  if (needsEncoding(videoPath, probe)) return { ...facts, action: 'excluded', reason: 'needs_encoding' };
  return { ...facts, ...resolveFpsTarget(fps), ...(hasAudio && { willRemoveAudio: true }) };
}

/**
 * Frames that are stored in another order than shown need their own times, stretched. That does not make them even, and
 * an MKV keeps its old rate then.
 */
function needsEncoding(videoPath: string, { hasReorderedFrames, isUneven }: FixProbe): boolean {
  return hasReorderedFrames === true && (isUneven === true || isMkv(videoPath));
}

/** Looks again, whatever the preview said: that may be long ago. */
async function probeEligible(videoPath: string): Promise<FixProbe> {
  if (getProcessingStateForFiles([videoPath]).has(videoPath)) throw new Error('ineligible: locked');
  const probe = await ffmpegSlots.run(videoPath, () => probeForFix(videoPath));
  const { reason } = classifyRow(videoPath, probe);
  if (reason) throw new Error(`ineligible: ${reason}`);
  return probe;
}

/** Tells how long the new video has to be. */
async function retime(
  videoPath: string,
  output: string,
  { codec = '', codecTag, isUneven, hasReorderedFrames, rotation }: FixProbe,
  track: Track,
  target: number,
  dateArgs: readonly string[],
): Promise<number> {
  if (hasReorderedFrames || track.hasHiddenFrames) {
    // The bare stream below has no times. Without them frames would be shown in the order of storage, and also those
    // that were trimmed away. So their own times are stretched, which does not make them even.
    if (isUneven) throw new Error('The frames of this video are unevenly spaced, and cannot be evened out');
    const stretch = 1 / target / frameTimeOf(track);
    await spawnLong(FFMPEG_BIN, [
      ...['-y', ...track.startArgs, '-itsscale', String(stretch), ...videoInput(videoPath), ...COPY_TRACK],
      ...[...keepFacts(0, output, track), ...dateArgs, '-r', String(target), output],
    ]);
    return track.duration * stretch;
  }
  const bareStream = `${output}.bin`;
  const filters = [BSF_BY_CODEC.get(codec), isMkv(output) && RATE_BSF_BY_CODEC.get(codec)?.(target)];
  return withDraft(bareStream, async () => {
    await spawnLong(FFMPEG_BIN, [
      ...['-y', ...videoInput(videoPath), ...COPY_TRACK, '-bsf:v', filters.filter(Boolean).join()],
      ...['-f', codec, bareStream],
    ]);
    await spawnLong(FFMPEG_BIN, [
      ...['-y', '-r', String(target), '-f', codec, '-i', bareStream, ...videoInput(videoPath)],
      ...[...COPY_TRACK, ...keepFacts(1, output, track), ...dateArgs],
      ...(rotation === undefined ? [] : ['-metadata:s:v:0', `rotate=${rotation}`]),
      // Phones write it, and Apple's players open HEVC under no other. FFmpeg would choose "hev1".
      ...(codecTag === 'hvc1' ? ['-tag:v', codecTag] : []),
      output,
    ]);
    await rm(bareStream, { force: true }).catch(() => {});
    return track.frames / target;
  });
}

/**
 * Seconds from one frame to the next. ffprobe rounds the rate. Phones leave out a frame now and then, and the gap says
 * nothing of the others.
 */
function frameTimeOf({ times }: Track): number {
  const steps = times.slice(1).map((time, index) => time - times[index]!);
  const mean = (values: Float64Array) => values.reduce((sum, value) => sum + value, 0) / values.length;
  const average = mean(steps);
  return mean(steps.filter((step) => step <= 1.5 * average));
}

/** Some containers keep the old rate whatever one does. Such a file must not take the place of the video. */
async function probeResult(output: string, target: number): Promise<VideoInfo> {
  const { fps, duration } = await ffmpegSlots.run(output, () => probeForFix(output, true));
  if (fps && isSameFrameRate(fps, target)) return { fps, duration };
  throw new Error(
    `The new video has ${fps ?? 'an unknown number of'} instead of ${target} frames per second`,
  );
}

/** The video is in its place by now, so a failure here is none of the fix. */
function refreshDbMetadata(finalPath: string, facts: VideoInfo): boolean {
  try {
    updateVideoInfo(finalPath, facts);
    return true;
  } catch (error) {
    debugLog('fps-fix', `Cannot store the new rate of ${finalPath}:`, error);
    return false;
  }
}
