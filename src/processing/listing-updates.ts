import type { QueryClient } from '@tanstack/react-query';
import type { EnrichedFile, FolderContents } from '../../common/library/records';
import { normalizePath } from '../../common/paths';
import { folderContentsKey } from '../lib/client/queries';
import { noteOwnWrites } from '../lib/files/own-writes';
import { readListingsSoon } from '../lib/folders/listing/folder-refresh';
import type { TaskObserver } from './tasks/task-store';

/** Shows in the open folder what the tasks do to its files, before the listing has been read again. */
export function listingObserver(queryClient: QueryClient, openFolder: () => string | null): TaskObserver {
  const readFolderAgain = () => void readListingsSoon(queryClient);
  return {
    onAiFileProcessing: (path) => patchFileProcessing(queryClient, openFolder(), path),
    onAiFileCompleted(path, metadataComplete) {
      // The server's news of the write takes another way, and may come later.
      noteOwnWrites([path]);
      void queryClient.invalidateQueries({ queryKey: ['metadata', path] });
      patchFileAiDone(queryClient, openFolder(), path, metadataComplete);
      readFolderAgain();
    },
    onAiBatchDone: readFolderAgain,
    onSubmissionDone: readFolderAgain,
  };
}

function patchFileProcessing(queryClient: QueryClient, folder: string | null, path: string): void {
  patchFile(queryClient, folder, path, { processingState: 'processing' });
}

function patchFileAiDone(
  queryClient: QueryClient,
  folder: string | null,
  path: string,
  metadataComplete?: boolean,
): void {
  if (metadataComplete !== undefined)
    patchFile(queryClient, folder, path, { metadataComplete, processingState: null });
}

function patchFile(
  queryClient: QueryClient,
  folder: string | null,
  path: string,
  patch: Partial<EnrichedFile>,
): void {
  const contents = queryClient.getQueryData<FolderContents>(folderContentsKey(folder));
  const key = normalizePath(path);
  const file = contents?.files.find((one) => normalizePath(one.path) === key);
  const names = Object.keys(patch) as (keyof EnrichedFile)[];
  if (!contents || !file || names.every((name) => file[name] === patch[name])) return;
  const files = contents.files.map((one) => (one === file ? { ...file, ...patch } : one));
  queryClient.setQueryData(folderContentsKey(folder), { ...contents, files });
}
