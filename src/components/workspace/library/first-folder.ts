import type { QueryClient } from '@tanstack/react-query';
import { within } from '../../../../common/within';
import { folderContentsQuery } from '../../../lib/folders/listing/folder-contents';
import { screen } from '../state/screen-state';

/** A disk that has to wake up must not keep the page from the screen. */
const PATIENCE_MS = 200;

/** Reads the folder that was open last, so that the very first picture of the page shows its files. */
export async function readFirstFolder(queryClient: QueryClient): Promise<void> {
  const { selectedFolder } = screen.get();
  if (!selectedFolder) return;
  const reading = queryClient.prefetchQuery(folderContentsQuery(selectedFolder));
  await within(PATIENCE_MS, reading);
}
