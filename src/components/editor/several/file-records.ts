import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { EffectiveMetadata } from '../../../../common/library/records';
import { cancelReads, metadataQuery } from '../stored-metadata';

type Records = ReadonlyMap<string, EffectiveMetadata>;

/**
 * The stored metadata of many files, kept up to date; undefined until all have been read. A file that cannot be
 * read is left out. (An observer for each file would take half a minute for three thousand.)
 */
export function useFileRecords(paths: readonly string[]): Records | undefined {
  const queryClient = useQueryClient();
  const [records, setRecords] = useState<Records>();

  useEffect(() => {
    const known = new Map<string, EffectiveMetadata>();
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isLoaded = false;
    let isOver = false;
    const show = () => {
      clearTimeout(timer);
      if (!isOver && isLoaded) timer = setTimeout(() => setRecords(new Map(known)));
    };
    const read = async (path: string) => {
      const record = await queryClient.fetchQuery(metadataQuery(path)).catch(() => undefined);
      if (record) known.set(path, record);
    };

    void Promise.all(paths.map(read)).then(() => {
      isLoaded = true;
      show();
    });
    const wanted = new Set<unknown>(paths);
    const unsubscribe = queryClient.getQueryCache().subscribe((event) => {
      if (event.type !== 'updated') return;
      const [kind, path] = event.query.queryKey as [unknown, string];
      if (kind !== 'metadata' || !wanted.has(path)) return;
      if (event.action.type === 'invalidate') void read(path).then(show);
      if (event.action.type === 'success') {
        known.set(path, event.query.state.data as EffectiveMetadata);
        show();
      }
    });
    return () => {
      isOver = true;
      clearTimeout(timer);
      unsubscribe();
      // Whoever comes next should not wait behind reads that nobody needs any more.
      void cancelReads(queryClient, paths);
    };
  }, [queryClient, paths]);

  return records;
}
