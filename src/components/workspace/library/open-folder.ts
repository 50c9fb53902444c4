/*
 * Joins the listing of the selected folder with what keeps it fresh. The path read from the screen
 * state drives both the contents query and the status refetch; the listed files go to the metadata
 * scan, whose rescan is handed out and also runs when an AI batch ends.
 */
import { useEffect, useMemo } from 'react';
import type { FolderContents } from '../../../../common/library/records';
import { getClientLogger } from '../../../lib/client/client-log';
import { type OpenFolderContents, useFolderContents } from '../../../lib/folders/listing/folder-contents';
import { useFolderStatusRefetch } from '../../../lib/folders/listing/folder-refresh';
import { useOnAiBatchEnd } from '../../../processing/ai/batch-follower';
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
  const { data: contents, error, status, isLoading, refetch } = useFolderContents(path);
  // While there is no listing both counts are logged as null, which keeps that apart from the 0 of
  // an empty folder.
  const counts = `files=${contents?.files.length ?? null} folders=${contents?.folders.length ?? null}`;
  const line = `selectedFolder=${path} queryStatus=${status} isLoading=${isLoading} ${counts}`;
  // The finished line is the only dependency, so a render that changes none of its parts logs
  // nothing. The void keeps the logger's return value from being taken for the effect's cleanup.
  useEffect(() => void getClientLogger('ui').debug(line, { op: 'folder' }), [line]);
  useFolderStatusRefetch(path);
  const rescan = useMetadataScan(path, contents?.files);
  useOnAiBatchEnd(rescan);
  return useMemo(
    () => ({ path, contents, error, isLoading, refetch, rescan }),
    [path, contents, error, isLoading, refetch, rescan],
  );
}
