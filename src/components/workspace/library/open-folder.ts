import { useMemo } from 'react';
import type { FolderContents } from '../../../../common/library/records';
import { type OpenFolderContents, useFolderContents } from '../folders/listing/folder-contents';
import { useFolderStatusRefetch } from '../folders/listing/folder-refresh';
import { useMetadataScan } from '../folders/scans/metadata-scan';
import { useScreen } from '../state/screen-state';

export interface OpenFolder extends Pick<OpenFolderContents, 'error' | 'isLoading' | 'refetch'> {
  path: string | null;
  contents: FolderContents | undefined;
  /** Reads the metadata of its files again. */
  rescan: () => void;
}

/** The open folder as the server knows it, kept up to date. The same object until something changes. */
export function useOpenFolder(): OpenFolder {
  const path = useScreen('selectedFolder');
  const { data: contents, error, isLoading, refetch } = useFolderContents(path);
  useFolderStatusRefetch(path);
  const rescan = useMetadataScan(path, contents?.files);
  return useMemo(
    () => ({ path, contents, error, isLoading, refetch, rescan }),
    [path, contents, error, isLoading, refetch, rescan],
  );
}
