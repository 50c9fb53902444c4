import { chunkedInQuery, getDb, prepared } from '../storage/database';
import type { VideoInfo } from './video-probe';

/** The facts of a video as they were probed with its thumbnail. */
type StoredVideoInfo = Omit<VideoInfo, 'creationTime'>;

interface FactsRow {
  source_path: string;
  duration_secs: number;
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
        `SELECT source_path, duration_secs, video_width, video_height, video_codec, video_fps, video_bitrate
         FROM thumbnails
         WHERE source_path IN (${slice.map(() => '?').join()}) AND duration_secs IS NOT NULL`,
      )
      .all(...slice),
  );
  return new Map(rows.map((row) => [row.source_path, readFacts(row)]));
}

/** Those whose facts are of an earlier state, or of a clip that was there before. */
export function findChangedClips(clips: readonly { path: string; modifiedTime: number }[]): Set<string> {
  const rows = chunkedInQuery(clips, (slice) =>
    getDb()
      .prepare<string[], { path: string; mtime: number }>(
        `SELECT source_path AS path, source_mtime AS mtime FROM thumbnails
         WHERE source_path IN (${slice.map(() => '?').join()})`,
      )
      .all(...slice.map(({ path }) => path)),
  );
  const mtimes = new Map(rows.map(({ path, mtime }) => [path, mtime]));
  const isChanged = ({ path, modifiedTime }: (typeof clips)[number]) =>
    (mtimes.get(path) ?? modifiedTime) !== modifiedTime;
  return new Set(clips.filter(isChanged).map(({ path }) => path));
}

/** Takes over the facts that `info` has; the length is cleared when it has none. Never adds a row. */
export function updateVideoInfo(sourcePath: string, info: VideoInfo): void {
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
  const info: StoredVideoInfo = { duration: row.duration_secs };
  if (row.video_width !== null) info.width = row.video_width;
  if (row.video_height !== null) info.height = row.video_height;
  if (row.video_codec !== null) info.codec = row.video_codec;
  if (row.video_fps !== null) info.fps = row.video_fps;
  if (row.video_bitrate !== null) info.bitrate = row.video_bitrate;
  return info;
}
