import { useEffect, useRef } from 'react';
import type { EnrichedFile } from '../../../../../common/library/records';
import { callServer } from '../../../../lib/client/api';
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
    const body = { files: files.map(({ path, mediaType }) => ({ path, mediaType })) };
    callServer('/api/thumbnails/batch', { method: 'POST', body }).catch(() => {
      if (sentList.current === list) sentList.current = null;
    });
  }, [files, folder]);
}
