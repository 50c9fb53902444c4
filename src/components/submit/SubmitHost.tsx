import { useQueryClient } from '@tanstack/react-query';
import { memo, type ReactElement } from 'react';
import { isPathWithin } from '../../lib/files/paths';
import { fetchFolderFlagsBatch } from '../../lib/folders/folder-flags';
import { folderContentsQuery } from '../../lib/folders/listing/folder-contents';
import { useWorkspaces } from '../../lib/folders/workspaces';
import { useAutoSubmitTimers } from '../../processing/submit/auto-submit';
import { enqueueTask } from '../workspace/state/work';
import { BulkSubmitBanner, BulkSubmitProgressModal } from './BulkSubmitProgress';
import { GateDialogs } from './GateDialogs';

/** Shows what a submission asks and tells, from wherever it was started, and keeps the automatic ones going. */
export const SubmitHost = memo(function SubmitHost(): ReactElement {
  const queryClient = useQueryClient();
  const { workspaces } = useWorkspaces();
  useAutoSubmitTimers({
    getFiles: async (folder) => {
      // The mark of a removed workspace shows nowhere, so nobody could take it back.
      if (!workspaces.some(({ path }) => isPathWithin(folder, path))) return [];
      return (await queryClient.fetchQuery(folderContentsQuery(folder))).files;
    },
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
