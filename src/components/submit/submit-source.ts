import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { isSubmittedTo } from '../../../common/agencies/statuses';
import type { EnrichedFile } from '../../../common/library/records';
import { allAiBlocked, isAiBlockedFor, refusesAiWork } from '../../lib/agencies/schedule-rules';
import { verdictAt } from '../../lib/agencies/statuses/file-status';
import { sendableFilesFor } from '../../lib/agencies/unsubmitted';
import { fetchFolderFlagsBatch, readFolderFlagsCache } from '../../lib/folders/folder-flags';
import { useScreen } from '../workspace/state/screen-state';
import { useFilesInView, useSelectedFiles } from '../workspace/state/selection';

/** What a press on a submit button would act on. */
interface SubmitSource {
  /** The selection, or else what is in view. */
  files: readonly EnrichedFile[];
  selectedCount: number;
  isSearch: boolean;
  /** The open folder is one for AI-generated work, or that is not known yet. */
  isAiFolder: boolean;
}

/** `unselected` takes the place of what is in view. */
export function useSubmitSource(unselected?: readonly EnrichedFile[]): SubmitSource {
  const selected = useSelectedFiles();
  const shown = useFilesInView();
  const folder = useScreen('selectedFolder');
  const isSearch = useScreen('leftTab') === 'search';
  const isAiFolder = useIsAiFolder(isSearch ? null : folder);
  return {
    files: selected.length > 0 ? selected : (unselected ?? shown),
    selectedCount: selected.length,
    isSearch,
    isAiFolder,
  };
}

export interface AgencyOffer {
  count: number;
  selectedCount: number;
  /** The agency takes no AI-generated work, and that is what is in view. */
  isBlocked: boolean;
  /** Nothing is left to send, and a rejected file would be, were it not for its mark. */
  hasRejected: boolean;
}

export function useAgencyOffer(agency: TrackedAgency, unselected?: readonly EnrichedFile[]): AgencyOffer {
  const { files, selectedCount, isSearch, isAiFolder } = useSubmitSource(unselected);
  return useMemo(() => {
    const isBlocked = isSearch ? allAiBlocked(files, agency) : isAiFolder && refusesAiWork(agency);
    const count = sendableFilesFor(files, agency).length;
    const isRejected = (file: EnrichedFile) =>
      isSubmittedTo(file, agency) && verdictAt(file, agency) === 'rejected' && !isAiBlockedFor(file, agency);
    return { count, selectedCount, isBlocked, hasRejected: count === 0 && files.some(isRejected) };
  }, [agency, files, selectedCount, isSearch, isAiFolder]);
}

function useIsAiFolder(folder: string | null): boolean {
  const { data, isError } = useQuery({
    queryKey: ['folder-flags', [folder]],
    queryFn: () => fetchFolderFlagsBatch(folder ? [folder] : []),
    enabled: folder !== null,
    staleTime: 60_000,
  });
  // The tree has usually seen the folder, so the cards need not flash "AI blocked" at every step through it.
  const remembered = useMemo(() => (folder ? readFolderFlagsCache()[folder] : undefined), [folder]);
  if (!folder) return false;
  return data ? Boolean(data[folder]?.aiGenerated) : (remembered?.aiGenerated ?? !isError);
}
