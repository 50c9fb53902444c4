import { useQueryClient } from '@tanstack/react-query';
import { useMemo, useRef } from 'react';
import type {
  EffectiveMetadata,
  EnrichedFile,
  FileRecord,
  MetadataEdit,
  PatchedFile,
} from '../../../../common/library/records';
import { toWritableMetadata, withoutReleases } from '../../../../common/library/writable-metadata';
import { createSlotPool } from '../../../../common/slot-pool';
import { announceSaved, cancelReads, patchFiles, saveFileMetadata } from '../../../lib/files/stored-metadata';
import { dropEdits, flushPendingEdits } from '../../../processing/edits/pending-edits';
import { useFileRecords } from './file-records';
import { type MergedMetadata, mergeFileMetadata } from './merge-metadata';

/** A browser refuses some of thousands of requests that are sent at the same time. */
const saves = createSlotPool(50);

type SavedFile = FileRecord & Pick<PatchedFile, 'movedTo'>;

interface MultiFileMetadata {
  merged: MergedMetadata;
  isLoading: boolean;
  /** Why the files could not be read. */
  readFailure: unknown;
  /** Writes the fields into every file, or into none when it fails. */
  batchPatch: (patch: MetadataEdit) => Promise<void>;
  /** Fills empty titles with the files' descriptions, or with the one that was typed for all of them. */
  batchCopyDescToTitle: (overwrite: boolean, typedDescription?: string) => Promise<void>;
}

/** The stored metadata of several files, read and written as one. */
export function useMultiFileMetadata(files: readonly EnrichedFile[]): MultiFileMetadata {
  const queryClient = useQueryClient();
  const paths = useMemo(() => files.map(({ path }) => path), [files]);
  const { records, failure, recordOf, photoOf, remember } = useFileRecords(files);
  const merged = useMemo(
    () => mergeFileMetadata(paths.flatMap((path) => records?.get(path) ?? [])),
    [records, paths],
  );
  const copying = useRef<Promise<unknown>>(Promise.resolve());

  const show = async (saved: readonly SavedFile[]) => {
    if (saved.length === 0) return;
    const savedPaths = saved.map(({ path }) => path);
    await cancelReads(queryClient, savedPaths);
    remember(saved);
    const savedOf = new Map<unknown, SavedFile>(saved.map((file) => [file.path, file]));
    // Only files that were shown alone, or were next to one, have a record in the cache.
    for (const [key, known] of queryClient.getQueriesData<EffectiveMetadata>({ queryKey: ['metadata'] })) {
      const { metadata, movedTo } = savedOf.get(key[1]) ?? {};
      // Others have saved too, or another photo has come to this path.
      const isOutdated = movedTo || queryClient.getQueryState(key)?.isInvalidated;
      // The answer for several files does not tell what their folders decide.
      if (metadata && !movedTo)
        queryClient.setQueryData(key, { folderForcedFlags: known?.folderForcedFlags, ...metadata });
      if (metadata && isOutdated) void queryClient.invalidateQueries({ queryKey: key });
    }
    announceSaved(queryClient, [...savedPaths, ...saved.flatMap(({ movedTo }) => movedTo ?? [])]);
  };

  const batchPatch = async (patch: MetadataEdit) => {
    // These write whole records; one that ended after this would undo it.
    await Promise.all([flushPendingEdits(), copying.current]);
    const results = await patchFiles(paths, patch, paths.map(photoOf));
    dropEdits(paths, [...Object.keys(patch), ...(patch.keywordChange ? ['keywords'] : [])]);
    await show(results.map((file) => ({ ...file, metadata: file.metadata as EffectiveMetadata })));
  };

  const copyTitles = async (overwrite: boolean, typedDescription?: string) => {
    const copies = paths.map(async (path) => {
      const record = recordOf(path);
      const title = typedDescription ?? record?.description;
      if (!record || !title || (record.title && !overwrite)) return [];
      const fields = { ...withoutReleases(toWritableMetadata(record)), title };
      const edit = { fields, edited: ['title'], number: record.number } as const;
      const { movedTo, ...metadata } = await saves.run(() => saveFileMetadata(path, edit));
      return [{ path, metadata, movedTo }];
    });
    const results = await Promise.allSettled(copies);
    // What was written is shown, also when other files could not be.
    await show(results.flatMap((result) => (result.status === 'fulfilled' ? result.value : [])));
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) throw failed.reason;
  };

  const batchCopyDescToTitle = (overwrite: boolean, typedDescription?: string) => {
    const copied = copying.current.then(() => copyTitles(overwrite, typedDescription));
    copying.current = copied.catch(() => {});
    return copied;
  };

  return { merged, isLoading: records === undefined, readFailure: failure, batchPatch, batchCopyDescToTitle };
}
