import { stat } from 'node:fs/promises';
import { debugLog } from '../../../lib/logger/debug-log';
import { FFMPEG_BIN, spawnLong, videoInput } from '../ffmpeg';
import { readHasAudio } from '../video-probe';
import {
  COPY_TRACK,
  keepFacts,
  type LibrarySteps,
  type ReplaceOption,
  writeStagedVideo,
} from './staged-video';

/**
 * Takes the sound out of a video: the muted one is in the folder "mute" beside it, or in its place. "skipped"
 * means that there was no sound. A video that cannot be probed fails, since its sound may still be on.
 */
export async function muteVideo(
  videoPath: string,
  library: LibrarySteps,
  options: ReplaceOption = {},
): Promise<'skipped' | 'done'> {
  const hasAudio = await readHasAudio(videoPath).catch(async (error: unknown) => {
    debugLog('ffmpeg', `Cannot probe ${videoPath}:`, error);
    const isGone = await stat(videoPath).then(
      () => false,
      ({ code }) => code === 'ENOENT',
    );
    // The page has words for it.
    throw new Error(isGone ? 'file_gone' : 'Cannot tell whether the video has sound');
  });
  if (!hasAudio) {
    debugLog('ffmpeg', `Nothing to mute, no sound in ${videoPath}`);
    return 'skipped';
  }
  const mutedPath = await writeStagedVideo(
    videoPath,
    'mute',
    library,
    options,
    async (output, dateArgs, track) => {
      await spawnLong(FFMPEG_BIN, [
        ...['-y', ...track.startArgs, ...videoInput(videoPath), ...COPY_TRACK],
        ...[...keepFacts(0, output, track), ...dateArgs, output],
      ]);
      return track.duration;
    },
  );
  debugLog('ffmpeg', `Muted ${videoPath} → ${mutedPath}`);
  return 'done';
}
