/*
 * Sums up for a list of files how many have complete metadata and how many do not, with a map for
 * looking up single paths.
 */
import { useMemo } from 'react';
import type { EnrichedFile } from '../../../common/library';

export interface MetadataReadiness {
  readyCount: number;
  incompleteCount: number;
  /** Path to whether its metadata is complete. Files that were never read are left out. */
  metaCompleteMap: Map<string, boolean>;
}

type ReadFile = Pick<EnrichedFile, 'path' | 'metadataComplete'>;

export function countMetadataReadiness(files: readonly ReadFile[] = []): MetadataReadiness {
  const metaCompleteMap = new Map<string, boolean>();
  let readyCount = 0;
  let incompleteCount = 0;
  for (const { path, metadataComplete } of files) {
    // A file without a boolean counts on neither side, so three files of which one is unread may
    // give 1 and 1.
    if (typeof metadataComplete !== 'boolean') continue;
    metaCompleteMap.set(path, metadataComplete);
    if (metadataComplete) readyCount += 1;
    else incompleteCount += 1;
  }
  return { readyCount, incompleteCount, metaCompleteMap };
}

export function useMetadataReadiness(files?: readonly ReadFile[]): MetadataReadiness {
  // Counts again only for another array: a list changed in place would keep its old numbers.
  return useMemo(() => countMetadataReadiness(files), [files]);
}
