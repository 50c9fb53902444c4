import { dirname } from 'node:path';
import type { ContentFlags, ImageStatus } from '../../../common/library/records';
import type { SubmitEligibility } from '../../../common/library/search';
import { inTurns } from '../../lib/turns/in-turns';
import { type OwnFlags, resolveImageFlagsFromData } from '../metadata/folder-flags';
import { enrichFileStatuses } from '../status-controller/file-status';
import { type FolderFlagsMemo, rememberFolderFlags, searchMediaType } from './enrichment';

/** What decides where each file may be sent. `ownFlags` are the files' own marks, in the order of `paths`. */
export async function readSubmitEligibility(
  paths: readonly string[],
  ownFlags: readonly OwnFlags[],
  signal?: AbortSignal,
): Promise<SubmitEligibility> {
  const lists = emptyLists();
  const folderFlags: FolderFlagsMemo = new Map();
  for await (const slice of inTurns(paths)) {
    if (signal?.aborted) break;
    rememberFolderFlags(slice, folderFlags);
    const statuses = enrichFileStatuses(slice);
    for (const path of slice) {
      const own = ownFlags[lists.mediaType.length];
      const flags = resolveImageFlagsFromData(own, folderFlags.get(dirname(path))!);
      addFile(lists, path, flags, statuses.get(path)!);
    }
  }
  return lists;
}

function addFile(lists: SubmitEligibility, path: string, flags: ContentFlags, status: ImageStatus): void {
  lists.adobeStatus.push(status.adobeStatus);
  lists.shutterstockStatus.push(status.shutterstockStatus);
  lists.gettyStatus.push(status.gettyStatus);
  lists.adobeApproval.push(status.adobeApproval);
  lists.shutterstockApproval.push(status.shutterstockApproval);
  lists.gettyApproval.push(status.gettyApproval);
  lists.ssDataCatalogMediaType.push(status.ssDataCatalogMediaType ?? null);
  lists.editorial.push(flags.editorial);
  lists.aiGenerated.push(flags.aiGenerated);
  lists.illustration.push(flags.illustration);
  lists.mediaType.push(searchMediaType(path));
  lists.scheduled.push(status.scheduled ?? null);
  lists.untrackedUploads.push(status.untrackedUploads ?? null);
  lists.ftpUploads.push(status.ftpUploads ?? null);
  lists.agencyDates.push(status.agencyDates ?? null);
}

function emptyLists(): SubmitEligibility {
  return {
    adobeStatus: [],
    shutterstockStatus: [],
    gettyStatus: [],
    adobeApproval: [],
    shutterstockApproval: [],
    gettyApproval: [],
    ssDataCatalogMediaType: [],
    editorial: [],
    aiGenerated: [],
    illustration: [],
    mediaType: [],
    scheduled: [],
    untrackedUploads: [],
    ftpUploads: [],
    agencyDates: [],
  };
}
