/* Which files "Update status" asks about. The ids come from our own records, never from a request. */
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { StatusRefreshTarget } from '../../../../common/agencies/status-refresh';
import { isVideoFile } from '../../../services/sources/scanner';
import { type Statuses, storeReadOf } from '../../../services/status-controller';
import { collectImagesRecursive } from '../../core/files/collect-images';
import type { StatusRefresher, StatusRefreshItem } from '../../core/verdict-readers';

/** Listed files are taken as they are, whatever their kind and whether or not they exist. */
export async function pathsOfTarget(target: StatusRefreshTarget): Promise<string[]> {
  return 'files' in target ? target.files : collectImagesRecursive(target.folder);
}

export function selectItemsToRefresh(
  agency: TrackedAgency,
  { arrange }: Pick<StatusRefresher, 'arrange'>,
  paths: readonly string[],
): StatusRefreshItem[] {
  const rows = storeReadOf(agency).getStatusForFiles(paths);
  const items = [...undecidedIdPaths(agency, rows)].map(([id, carriers]): StatusRefreshItem => {
    // Where several files carry one id, the choice must not hang on the order of the rows.
    const sorted = carriers.sort();
    const batchId = sorted.map((path) => rows.get(path)?.batchId).find(Boolean);
    return { id, mediaType: isVideoFile(sorted[0] ?? '') ? 'video' : 'photo', ...(batchId && { batchId }) };
  });
  return arrange?.(items) ?? items;
}

function undecidedIdPaths(agency: TrackedAgency, rows: Statuses): Map<string, string[]> {
  const pathsById = new Map<string, string[]>();
  for (const [path, { fileId }] of rows) {
    if (fileId) pathsById.set(fileId, [...(pathsById.get(fileId) ?? []), path]);
  }
  for (const id of storeReadOf(agency)
    .getApprovalForFileIds([...pathsById.keys()])
    .keys())
    pathsById.delete(id);
  return pathsById;
}
