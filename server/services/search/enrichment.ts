import { basename, dirname, extname } from 'node:path';
import { getMediaType } from '../../../common/library/media-types';
import { isMetadataReady } from '../../../common/library/metadata-text';
import type { FolderFlags, MediaType } from '../../../common/library/records';
import type { SearchedFile } from '../../../common/library/search';
import { reportMediaType } from '../../../common/reports/report';
import { batchGetFolderFlags, resolveImageFlagsFromData } from '../metadata/folder-flags';
import { batchGetListedMetadata } from '../metadata/metadata-index';
import { resolveReadyMinKeywords } from '../metadata/readiness';
import { findCopies } from '../status-controller/copies';
import { enrichFileStatuses } from '../status-controller/file-status';
import { chunkedInQuery, getDb } from '../storage/database';

/** Everything here comes from the database, so files on a drive that is away are shown as fast as any other. */

/** The types of the folders that a search has met, so that each is read once. */
export type FolderFlagsMemo = Map<string, FolderFlags>;

/** One record a path, in the same order. Paths should be spelled as the index stores them. */
export function enrichFilePaths(
  paths: readonly string[],
  folderFlags: FolderFlagsMemo = new Map(),
): SearchedFile[] {
  if (paths.length === 0) return [];
  const minKeywords = resolveReadyMinKeywords();
  const metadata = batchGetListedMetadata(paths);
  const mtimes = batchGetFileMtimes(paths);
  const statuses = enrichFileStatuses(paths);
  const copies = findCopies(paths);
  rememberFolderFlags(paths, folderFlags);

  return paths.map((path, place) => {
    const known = metadata[place];
    const text = known?.text;
    const status = statuses.get(path)!;
    const name = basename(path);
    const folderPath = dirname(path);
    return {
      path,
      name,
      size: 0,
      modifiedTime: mtimes.get(path) ?? 0,
      mediaType: searchMediaType(path),
      number: text?.number,
      metadataComplete: text ? isMetadataReady(text, minKeywords) : null,
      ...resolveImageFlagsFromData(known?.ownFlags, folderFlags.get(folderPath)!),
      ...status,
      copyAt: copies.get(path),
      keywordCount: text?.keywordCount ?? 0,
      title: text?.title ?? '',
      description: text?.description ?? '',
      keywords: text?.keywords ?? [],
      captureDate: text?.dateCreated ?? null,
      shotSpeed: (searchMediaType(path) === 'video' && text?.shotSpeed) || undefined,
      filePath: path,
      filename: name,
      folderPath,
      adobeId: status.adobeFileId,
      shutterstockId: status.shutterstockFileId,
      gettyId: status.gettyFileId,
    };
  });
}

/** Adds the types of the files' folders that are not in `folderFlags` yet. */
export function rememberFolderFlags(paths: readonly string[], folderFlags: FolderFlagsMemo): void {
  const unknown = new Set(paths.map((path) => dirname(path)).filter((folder) => !folderFlags.has(folder)));
  if (unknown.size === 0) return;
  // Folders may write down what they inherit; together that costs one write to the disk.
  const found = getDb().transaction(() => batchGetFolderFlags([...unknown]))();
  for (const [folder, flags] of found) folderFlags.set(folder, flags);
}

/** When the files had changed last as the index knows it, keyed by the paths as they are stored. */
export function batchGetFileMtimes(paths: readonly string[]): Map<string, number> {
  const rows = chunkedInQuery(paths, (slice) =>
    getDb()
      .prepare<string[], { file_path: string; file_mtime: number }>(
        `SELECT file_path, file_mtime FROM image_metadata WHERE file_path IN (${slice.map(() => '?').join()})`,
      )
      .all(...slice),
  );
  return new Map(rows.map((row) => [row.file_path, row.file_mtime]));
}

/** The index may hold files that are no media to the library any more; they are shown all the same. */
export function searchMediaType(path: string): MediaType {
  return getMediaType(extname(path)) ?? (isVideoName(path) ? 'video' : 'photo');
}

/** Where files are only told apart as photos and videos, these are the videos. */
export function isVideoName(path: string): boolean {
  return reportMediaType(path) === 'video';
}
