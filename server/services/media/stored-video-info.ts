import { noteClipFacts } from '../status-controller/replaced-files';
import { chunkedInQuery, getDb, prepared } from '../storage/database';
import type { VideoInfo } from './video-probe';

/** The facts of a video as they were probed with its thumbnail. */
interface StoredVideoInfo extends Omit<VideoInfo, 'creationTime' | 'transfer'> {
  /** That of the file when it was probed. What has another one has changed, or is another clip. */
  modifiedTime: number;
  /** Of the same file. Earlier versions did not store it. */
  size?: number;
}

interface FactsRow {
  source_path: string;
  source_mtime: number;
  source_size: number | null;
  duration_secs: number | null;
  video_width: number | null;
  video_height: number | null;
  video_codec: string | null;
  video_fps: number | null;
  video_bitrate: number | null;
}

/** Keyed by the path as it is stored, whose letter case may differ from the caller's. */
export function batchGetVideoInfo(paths: readonly string[]): Map<string, StoredVideoInfo> {
  const rows = chunkedInQuery(paths, (slice) =>
    getDb()
      .prepare<string[], FactsRow>(
        `SELECT source_path, source_mtime, source_size, duration_secs, video_width, video_height, video_codec,
           video_fps, video_bitrate
         FROM thumbnails WHERE source_path IN (${slice.map(() => '?').join()})`,
      )
      .all(...slice),
  );
  return new Map(rows.map((row) => [row.source_path, readFacts(row)]));
}

/** Takes over the facts that `info` has; the length is cleared when it has none. Never adds a row. */
export function updateVideoInfo(sourcePath: string, info: VideoInfo): void {
  noteClipFacts(sourcePath, info);
  prepared(
    `UPDATE thumbnails SET
       duration_secs = ?,
       video_width = coalesce(?, video_width),
       video_height = coalesce(?, video_height),
       video_codec = coalesce(?, video_codec),
       video_fps = coalesce(?, video_fps),
       video_bitrate = coalesce(?, video_bitrate)
     WHERE source_path = ?`,
  ).run(info.duration, info.width, info.height, info.codec, info.fps, info.bitrate, sourcePath);
}

function readFacts(row: FactsRow): StoredVideoInfo {
  const info: StoredVideoInfo = { modifiedTime: row.source_mtime };
  if (row.source_size !== null) info.size = row.source_size;
  if (row.duration_secs !== null) info.duration = row.duration_secs;
  if (row.video_width !== null) info.width = row.video_width;
  if (row.video_height !== null) info.height = row.video_height;
  if (row.video_codec !== null) info.codec = row.video_codec;
  if (row.video_fps !== null) info.fps = row.video_fps;
  if (row.video_bitrate !== null) info.bitrate = row.video_bitrate;
  return info;
}
