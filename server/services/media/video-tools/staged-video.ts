import { lstat, mkdir, stat, utimes, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { draftIn, withDraft } from '../../../lib/drafts';
import { tellOfFiles } from '../../../lib/http/file-news';
import { reachDisk } from '../../../lib/reach-disk';
import { renameWithRelease } from '../../../lib/rename-with-release';
import {
  assertUnchanged,
  assertWritable,
  copyPermissions,
  realPlace,
  replaceOriginalFile,
} from '../replace-original';
import { addTexts, readTexts } from './embedded-texts';
import { endAfter } from './end-after';
import { assertSameTrack, readTrack, type Track } from './track';

/** What the library does around a new video. It stands above this room, so the caller hands these in. */
export interface LibrarySteps {
  /** Keeps the watcher from announcing the folder of the copy as a new one. */
  markFolderKnown(folder: string): void;
  /** Finds the copy a place: that of an earlier one, or a free one, where it does not pass for a deleted one. */
  replaceAt(wanted: string, draft: string, bring: (path: string) => Promise<unknown>): Promise<string>;
  /** So that the copy of an AI-generated video does not go to the agencies as an ordinary one. */
  copyMarks(video: string, copy: string): Promise<void>;
  resolveStampShootDate(videoPath: string): Promise<Date | null>;
  stampVideoDates(videoPath: string, shootDate: Date): Promise<unknown>;
}

export interface ReplaceOption {
  /** Put the new video in the place of the old one instead of leaving it in a folder beside it. */
  replaceOriginal?: boolean;
}

/**
 * Writes the new video to `output`, with these FFmpeg arguments that carry its date of recording over. Tells how many
 * seconds it has to last.
 */
type WriteVideo = (output: string, dateArgs: string[], original: Track) => Promise<number>;

/** The track that the probes read, and no other. Left to choose, FFmpeg takes the one with the largest frames. */
export const COPY_TRACK = ['-map', '0:v:0', '-c:v', 'copy', '-an'];

/** MOV is the same container. */
const isMp4 = (videoPath: string) => /\.(mp4|mov)$/i.test(videoPath);

/**
 * Carries position, camera and local date over from the input of this number, and what only its container may say of
 * the picture: players of ProRes know its colours from there.
 */
export function keepFacts(input: number, output: string, { colourArgs, shapeArgs }: Track): string[] {
  // Of its own accord FFmpeg names the codec in a MOV by size, rate and colours. What it takes for AVC-Intra loses the
  // parameters without which no player can decode it.
  const facts = ['-map_metadata', String(input), '-strict', 'unofficial', ...shapeArgs];
  if (!isMp4(output)) return facts;
  if (colourArgs.length === 0) return [...facts, '-movflags', 'use_metadata_tags'];
  return [...facts, ...colourArgs, '-movflags', 'use_metadata_tags+write_colr'];
}

/** By this much later the page takes a file for a new one, also on memory cards, which count in steps of two seconds. */
const NOTICED_S = 2;

/**
 * Makes a changed copy of a video, in its place or in the folder `stagingName` beside it, and gives the path where the
 * copy is in the end. The video itself is not touched before the copy is complete, has all its frames and passes
 * `check`; after a failure nothing is left of the copy.
 */
export async function writeStagedVideo(
  videoPath: string,
  stagingName: string,
  library: LibrarySteps,
  { replaceOriginal = false }: ReplaceOption,
  write: WriteVideo,
  check?: (output: string) => Promise<void>,
): Promise<string> {
  // A link stays a link, and the video it leads to is replaced. Any other path stays as the watcher knows it.
  const isLinkReplaced = replaceOriginal && (await lstat(videoPath)).isSymbolicLink();
  const place = isLinkReplaced ? await realPlace(videoPath) : videoPath;
  // A folder that came and went with each video would move the tiles under the pointer.
  const folder = replaceOriginal ? dirname(place) : join(dirname(place), stagingName);
  // An earlier copy may lie in its place. It gives way to a new one, but not to a failure.
  const output = draftIn(resolve(folder), extname(videoPath));
  // The copy loses the date that the container holds, so it has to be read before.
  const shootDate = await library.resolveStampShootDate(videoPath);
  const original = await stat(videoPath);
  if (replaceOriginal) await assertWritable(place, original);
  const track = await readTrack(videoPath);
  const texts = await readTexts(videoPath);
  if (!replaceOriginal) {
    library.markFolderKnown(folder);
    await mkdir(folder, { recursive: true });
  }
  const finalPath = await withDraft(output, async () => {
    // FFmpeg has no plain words for a folder that takes no file.
    await writeFile(output, '');
    const dateArgs = shootDate ? ['-metadata', `creation_time=${shootDate.toISOString()}`] : [];
    const duration = await write(output, dateArgs, track);
    if (isMp4(output)) await addTexts(output, texts);
    let result = await readTrack(output);
    if (isMp4(output) && track.hasHiddenFrames && result.frames !== track.frames) {
      await endAfter(output, result, track.frames);
      result = await readTrack(output);
    }
    assertSameTrack(result, { ...track, duration });
    await check?.(output);
    // Without a date of its own, the time of the file is all that tells when the video was taken.
    if (!(await library.resolveStampShootDate(output))) {
      await utimes(output, original.atime, original.mtimeMs / 1000 + NOTICED_S).catch(() => {});
    }
    if (replaceOriginal) {
      tellOfFiles('files:rewritten', [videoPath]);
      await replaceOriginalFile(output, place, original);
      return videoPath;
    }
    await copyPermissions(output, original);
    await reachDisk(output);
    // Of a clip that was written over meanwhile the copy may hold parts of both. One that has left its place is whole.
    await assertUnchanged(videoPath, original).catch((error) => {
      if (error.code !== 'ENOENT') throw error;
    });
    const wanted = join(folder, basename(videoPath));
    const copy = await library.replaceAt(wanted, output, (path) => renameWithRelease(output, path));
    await library.copyMarks(videoPath, copy);
    return copy;
  });
  if (shootDate) await library.stampVideoDates(finalPath, shootDate);
  return finalPath;
}
