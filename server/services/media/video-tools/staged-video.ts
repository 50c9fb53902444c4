import { access, mkdir, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { draftIn } from '../../../lib/drafts';
import { renameWithRelease } from '../../../lib/rename-with-release';

/** What the library does around a new video. It stands above this room, so the caller hands these in. */
export interface LibrarySteps {
  /** Keeps the watcher from announcing the folder of the copy as a new one. */
  markFolderKnown(folder: string): void;
  resolveStampShootDate(videoPath: string): Promise<Date | null>;
  stampVideoDates(videoPath: string, shootDate: Date): Promise<unknown>;
}

export interface ReplaceOption {
  /** Put the new video in the place of the old one instead of leaving it in a folder beside it. */
  replaceOriginal?: boolean;
}

/** Writes the new video to `output`, with these FFmpeg arguments that carry its date of recording over. */
export type WriteVideo = (output: string, dateArgs: string[]) => Promise<void>;

/**
 * Makes a changed copy of a video in the folder `stagingName` beside it, and gives the path where the copy is in
 * the end. The video itself is not touched before the copy is complete; after a failure nothing is left of the copy.
 */
export async function writeStagedVideo(
  videoPath: string,
  stagingName: string,
  library: LibrarySteps,
  { replaceOriginal = false }: ReplaceOption,
  write: WriteVideo,
): Promise<string> {
  const staging = join(dirname(videoPath), stagingName);
  const finalPath = replaceOriginal ? videoPath : join(staging, basename(videoPath));
  // An earlier copy may lie there. It gives way to a new one, but not to a failure or to a new original.
  const output = draftIn(staging, extname(videoPath));
  // The copy loses the date that the container holds, so it has to be read before.
  const shootDate = await library.resolveStampShootDate(videoPath);
  library.markFolderKnown(staging);
  await mkdir(staging, { recursive: true });
  try {
    await write(output, shootDate ? ['-metadata', `creation_time=${shootDate.toISOString()}`] : []);
    // Moved or deleted meanwhile, the video must not come back at its old place.
    if (replaceOriginal) await access(videoPath);
    await renameWithRelease(output, finalPath);
  } catch (error) {
    await rm(output, { force: true }).catch(() => {});
    throw error;
  }
  // Other copies may lie there still; then it stays.
  if (replaceOriginal) await rmdir(staging).catch(() => {});
  if (shootDate) await library.stampVideoDates(finalPath, shootDate);
  return finalPath;
}
