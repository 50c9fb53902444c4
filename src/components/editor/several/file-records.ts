import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { EffectiveMetadata, EnrichedFile, FileRecord } from '../../../../common/library/records';
import type { FolderMove } from '../../../../common/releases/documents';
import { onMetadataNews } from '../../../lib/files/metadata-news';
import { fetchRecords } from '../../../lib/files/records';
import { afterFolderMove, onFolderMove } from '../../../lib/releases/folder-moves';

type Records = ReadonlyMap<string, EffectiveMetadata>;

interface FileRecords {
  /** Undefined until they have been read. A file that cannot be read is left out. */
  records: Records | undefined;
  /** Why they could not be read. */
  failure: unknown;
  /** Also knows what has not been rendered yet. */
  recordOf: (path: string) => EffectiveMetadata | undefined;
  /** The number of the photo that was first read there. The edits are for that one, whatever comes to its path. */
  photoOf: (path: string) => number | undefined;
  /** Takes what a save has answered. */
  remember: (saved: readonly FileRecord[]) => void;
}

/**
 * The stored metadata of many files, kept up to date: a file is read again when its listing says something new of
 * it. The records stay out of the query cache, where thousands of entries would hold up the page.
 */
export function useFileRecords(files: readonly EnrichedFile[]): FileRecords {
  const queryClient = useQueryClient();
  const [records, setRecords] = useState<Records>();
  const [failure, setFailure] = useState<unknown>();
  const [reader] = useState(() => createReader(setRecords, setFailure));

  useEffect(() => reader.follow(files), [reader, files]);
  useEffect(() => reader.stop, [reader]);
  useEffect(() => onFolderMove(reader.followMove), [reader]);
  useEffect(
    () =>
      onMetadataNews((paths) => {
        const followed = paths.filter(reader.isFollowed);
        if (followed.length > 0) void reader.read(followed);
      }),
    [reader],
  );
  useEffect(
    () =>
      queryClient.getQueryCache().subscribe((event) => {
        if (event.type !== 'updated') return;
        const [kind, path] = event.query.queryKey as [unknown, string];
        if (kind !== 'metadata' || !reader.isFollowed(path)) return;
        if (event.action.type === 'invalidate') void reader.read([path]);
        if (event.action.type === 'success') {
          reader.remember([{ path, metadata: event.query.state.data as EffectiveMetadata }]);
        }
      }),
    [queryClient, reader],
  );

  const { recordOf, photoOf, remember } = reader;
  return { records, failure, recordOf, photoOf, remember };
}

function createReader(onRecords: (records: Records) => void, onFailure: (failure: unknown) => void) {
  const known = new Map<string, EffectiveMetadata>();
  const photos = new Map<string, number | undefined>();
  /** What the listing said of each file when it was last asked for. */
  const listed = new Map<string, EnrichedFile>();
  /** When each record was true: a read that began before a save must not bring the old one back. */
  const knownAt = new Map<string, number>();
  let clock = 0;
  let followed = 0;
  let running = 0;
  let isLoaded = false;
  let stopper = new AbortController();

  const take = (records: readonly FileRecord[], time: number) => {
    for (const { path, metadata } of records) {
      if ((knownAt.get(path) ?? 0) > time) continue;
      known.set(path, metadata);
      knownAt.set(path, time);
      if (!photos.has(path)) photos.set(path, metadata.number);
    }
    if (isLoaded) onRecords(new Map(known));
  };

  const read = async (paths: readonly string[]) => {
    const { signal } = stopper;
    const began = ++clock;
    running += 1;
    const answer = await fetchRecords(paths, signal).catch((failure: unknown) => ({ failure }));
    running -= 1;
    if (signal.aborted) return;
    if ('failure' in answer) {
      // They are asked for again with the next listing.
      for (const path of paths) listed.delete(path);
      return onFailure(answer.failure);
    }
    onFailure(undefined);
    // What a part of the files has in common must not pass for what all of them have.
    isLoaded ||= running === 0 && listed.size >= followed;
    take(answer, began);
  };

  return {
    read,
    follow(files: readonly EnrichedFile[]): void {
      followed = files.length;
      const changed = files.filter((file) => listed.get(file.path) !== file);
      for (const file of changed) listed.set(file.path, file);
      if (changed.length > 0) void read(changed.map(({ path }) => path));
      else if (files.length === 0) onRecords(new Map(known));
    },
    followMove(move: FolderMove): void {
      const records = [...known].map(([path, record]) => ({ path, metadata: afterFolderMove(record, move) }));
      const moved = records.filter(({ path, metadata }) => metadata !== known.get(path));
      take(moved, ++clock);
    },
    stop(): void {
      stopper.abort();
      stopper = new AbortController();
      listed.clear();
    },
    isFollowed: (path: string) => listed.has(path),
    recordOf: (path: string) => known.get(path),
    photoOf: (path: string) => photos.get(path),
    remember: (read: readonly FileRecord[]) => take(read, ++clock),
  };
}
