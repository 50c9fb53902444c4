import { useEffect, useRef } from 'react';
import type { EnrichedFile } from '../../../../../common/library/records';
import { prepareThumbnails } from '../../../../lib/files/media';
import { fileListSignature } from '../../lists/sort';
import { clearThumbnailCache } from './picture-loader';

/** Has the server make the thumbnails of the files shown before they are scrolled to. */
export function useThumbnailWarmup(
  files: readonly Pick<EnrichedFile, 'path' | 'mediaType'>[],
  folder: string | null,
): void {
  const lastFolder = useRef<string | null>(null);
  /** Another order of the same files is no other list. */
  const sentList = useRef<string | null>(null);

  useEffect(() => {
    if (files.length === 0) return;
    if (lastFolder.current !== null && lastFolder.current !== folder) {
      clearThumbnailCache();
      sentList.current = null;
    }
    lastFolder.current = folder;
    const list = fileListSignature(files);
    if (sentList.current === list) return;
    sentList.current = list;
    prepareThumbnails(files).catch(() => {
      if (sentList.current === list) sentList.current = null;
    });
  }, [files, folder]);
}
