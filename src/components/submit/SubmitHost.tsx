import { useQueryClient } from '@tanstack/react-query';
import { memo, type ReactElement } from 'react';
import { fetchFolderFlagsBatch } from '../../lib/folders/folder-flags';
import { useAutoSubmitTimers } from '../../processing/submit/auto-submit';
import { folderContentsQuery } from '../workspace/folders/listing/folder-contents';
import { enqueueTask } from '../workspace/state/work';
import { BulkSubmitBanner, BulkSubmitProgressModal } from './BulkSubmitProgress';
import { GateDialogs } from './GateDialogs';

/** Shows what a submission asks and tells, from wherever it was started, and keeps the automatic ones going. */
export const SubmitHost = memo(function SubmitHost(): ReactElement {
  const queryClient = useQueryClient();
  useAutoSubmitTimers({
    getFiles: async (folder) => (await queryClient.fetchQuery(folderContentsQuery(folder))).files,
    isFolderAiGenerated: async (folder) =>
      Boolean((await fetchFolderFlagsBatch([folder]))[folder]?.aiGenerated),
    submitFiles: enqueueTask,
  });
  return (
    <>
      <GateDialogs />
      <BulkSubmitProgressModal />
      <BulkSubmitBanner />
    </>
  );
});
