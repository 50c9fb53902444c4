import { QueryClient } from '@tanstack/react-query';
import { expect, it, onTestFinished } from 'vitest';
import type { FolderContents } from '../../common/library/records';
import { fileAt, listingOf } from '../../tests/page/test-page';
import { folderContentsKey } from '../lib/client/queries';
import { onOwnWrites } from '../lib/files/own-writes';
import { listingObserver } from './listing-updates';

it('tells of what the AI has written before the open folder shows it, so that no file leaves its place', () => {
  const queryClient = new QueryClient();
  const isReady = () =>
    queryClient.getQueryData<FolderContents>(folderContentsKey('/p'))?.files[0]?.metadataComplete;
  queryClient.setQueryData(
    folderContentsKey('/p'),
    listingOf(fileAt('/p/a.jpg', { metadataComplete: false })),
  );
  const heard: unknown[] = [];
  onTestFinished(onOwnWrites((paths) => heard.push(paths, isReady())));
  listingObserver(queryClient, () => '/p').onAiFileCompleted?.('/p/a.jpg', true);
  expect([...heard, isReady()]).toEqual([['/p/a.jpg'], false, true]);
});
